# Qt, for the rooms that link Qt6::Widgets. One with Q_OBJECT classes sets its property AUTOMOC.
find_package(Qt6 6.4 REQUIRED COMPONENTS Widgets Test)

# Compiles the folder's icons/*.svg into the target, for icon() of gui/widgets/icons.h.
function(quellex_icons target)
  file(GLOB pictures CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} icons/*.svg)
  qt_add_resources(${target} ${target}_icons PREFIX / FILES ${pictures})
endfunction()
