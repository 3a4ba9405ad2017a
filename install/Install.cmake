# What `cmake --install build/release --prefix FOLDER` puts in place: the library with its public
# header, the viewer (its modules install themselves) and descriptions for CMake (TeruRT::TeruRT) and pkg-config.
install(TARGETS TeruRT LIBRARY DESTINATION lib)
install(FILES include/V4CRuntime.h DESTINATION include)
install(FILES ${PLUGIN_DIR}/language.ln DESTINATION ${INSTALLED_MODULES})
install(TARGETS viewer RUNTIME DESTINATION bin)
set_target_properties(viewer PROPERTIES INSTALL_RPATH "$ORIGIN/../lib")

foreach(file TeruRTConfig.cmake TeruRT.pc)
    configure_file(install/${file}.in ${CMAKE_BINARY_DIR}/${file} @ONLY)
endforeach()
include(CMakePackageConfigHelpers)
write_basic_package_version_file(${CMAKE_BINARY_DIR}/TeruRTConfigVersion.cmake
                                 COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/TeruRTConfig.cmake ${CMAKE_BINARY_DIR}/TeruRTConfigVersion.cmake
        DESTINATION lib/cmake/TeruRT)
install(FILES ${CMAKE_BINARY_DIR}/TeruRT.pc DESTINATION lib/pkgconfig)
