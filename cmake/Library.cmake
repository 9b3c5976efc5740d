# The library that clients load: the engine with all that it uses, showing the names of the public
# header and no others.

include(GNUInstallDirs)

add_library(zelaudiolib SHARED $<TARGET_OBJECTS:zel_engine>)
set_target_properties(zelaudiolib PROPERTIES
  LINKER_LANGUAGE CXX
  VERSION ${PROJECT_VERSION}
  SOVERSION ${PROJECT_VERSION_MAJOR}
  PUBLIC_HEADER include/zelaudiolib.h)
target_link_libraries(zelaudiolib PRIVATE zel_engine)
# It stays loaded when a plug-in is unloaded: its threads would run on in nothing.
target_link_options(zelaudiolib PRIVATE LINKER:-z,nodelete
  LINKER:--version-script=${CMAKE_CURRENT_LIST_DIR}/exports.map)
set_property(TARGET zelaudiolib APPEND PROPERTY LINK_DEPENDS ${CMAKE_CURRENT_LIST_DIR}/exports.map)
target_include_directories(zelaudiolib INTERFACE include)

# Found from where it lies, so that the prefix can still be chosen when it is installed.
file(RELATIVE_PATH PREFIX_FROM_PKGCONFIG
  /prefix/${CMAKE_INSTALL_LIBDIR}/pkgconfig /prefix)
configure_file(cmake/zelaudiolib.pc.in zelaudiolib.pc @ONLY)

install(TARGETS zelaudiolib
  LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
  PUBLIC_HEADER DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/zelaudiolib.pc
  DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The engine's tests load it as a client does.
if(TARGET test_engine)
  target_compile_definitions(test_engine PRIVATE ZEL_LIBRARY="$<TARGET_FILE:zelaudiolib>")
  target_link_libraries(test_engine PRIVATE ${CMAKE_DL_LIBS})

  # The header is plain C99 as well.
  add_library(zel_header_c99 OBJECT tests/engine/header_c99.c)
  target_include_directories(zel_header_c99 PRIVATE include)
  target_compile_options(zel_header_c99 PRIVATE -std=c99 -Wpedantic -Werror)
  add_dependencies(test_engine zelaudiolib zel_header_c99)
endif()
