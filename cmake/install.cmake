# The install step fills one folder; scripts/install.sh runs it and does the rest.
set(CMAKE_INSTALL_RPATH "$ORIGIN")
install(DIRECTORY DESTINATION updates)
install(DIRECTORY DESTINATION backup)
file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/versions.txt CONTENT "$<GENEX_EVAL:$<TARGET_PROPERTY:installed,VERSIONS>>")
add_custom_target(installed)

# Makes a program or library part of the installation, and puts a note with its version into it
# (platform/version_note.h). versions.txt of the build names them all; the target `installed` builds them.
#
#   quellex_installed(TARGET [VERSION a.b.c.d])
function(quellex_installed target)
  cmake_parse_arguments(FILE "" VERSION "" ${ARGN})
  if(NOT FILE_VERSION)
    set(FILE_VERSION 6.0.0.0)
  endif()
  string(REPLACE . , numbers ${FILE_VERSION})
  set(note ${CMAKE_BINARY_DIR}/version_notes/${target}.cpp)
  configure_file(${CMAKE_SOURCE_DIR}/cmake/version_note.cpp.in ${note} @ONLY)
  target_sources(${target} PRIVATE ${note})

  install(TARGETS ${target} RUNTIME DESTINATION . LIBRARY DESTINATION .)
  add_dependencies(installed ${target})
  set_property(TARGET installed APPEND_STRING PROPERTY VERSIONS "$<TARGET_FILE_NAME:${target}> ${FILE_VERSION}\n")
endfunction()
