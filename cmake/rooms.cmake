# One folder is one static library, made of every .cpp in it. Files named
# *_test.cpp are its unit tests; those named *_thread_test.cpp are about threads
# and form a program of their own, which also runs under the thread sanitizer. A main.cpp
# is left out: the folder makes a program of it.
#
#   quellex_room(NAME [LINKS target...] [TEST_LINKS target...])
function(quellex_room name)
  cmake_parse_arguments(ROOM "" "" "LINKS;TEST_LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB tests CONFIGURE_DEPENDS *_test.cpp)
  file(GLOB thread_tests CONFIGURE_DEPENDS *_thread_test.cpp)
  list(REMOVE_ITEM sources ${tests} ${CMAKE_CURRENT_SOURCE_DIR}/main.cpp)
  list(REMOVE_ITEM tests ${thread_tests})

  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${CMAKE_SOURCE_DIR})
  target_link_libraries(${name} ${scope} ${ROOM_LINKS})

  quellex_unit_tests(${name}_test "unit" LINKS ${name} ${ROOM_TEST_LINKS} SOURCES ${tests})
  quellex_unit_tests(${name}_thread_test "unit_threads" LINKS ${name} ${ROOM_TEST_LINKS} SOURCES ${thread_tests})
endfunction()

function(quellex_unit_tests name label)
  cmake_parse_arguments(TEST "" "" "LINKS;SOURCES" ${ARGN})
  if(NOT BUILD_TESTING OR NOT TEST_SOURCES)
    return()
  endif()
  add_executable(${name} ${TEST_SOURCES})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests)
  target_link_libraries(${name} PRIVATE ${TEST_LINKS} GTest::gmock GTest::gtest_main)
  if(QUELLEX_SANITIZE)
    # Optimising the instrumented assertions would take twice as long as all else.
    target_compile_options(${name} PRIVATE -O0)
  endif()
  gtest_discover_tests(${name} TEST_PREFIX ${name}. DISCOVERY_TIMEOUT 60
                       PROPERTIES LABELS ${label} TIMEOUT 300)
  if(label MATCHES threads)
    add_dependencies(thread_tests ${name})
  endif()
endfunction()
