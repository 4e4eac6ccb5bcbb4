# What a client needs: find_package(meklib) gives the target meklib::meklib, pkg-config the module meklib.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

install(TARGETS veld meklib EXPORT meklib
        RUNTIME DESTINATION ${CMAKE_INSTALL_BINDIR}
        LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
        ARCHIVE DESTINATION ${CMAKE_INSTALL_LIBDIR}
        INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(DIRECTORY include/ ${PROJECT_BINARY_DIR}/frame/generated/include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/meklib)
install(EXPORT meklib FILE meklibConfig.cmake NAMESPACE meklib:: DESTINATION ${package})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/meklibConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/meklibConfigVersion.cmake DESTINATION ${package})

file(RELATIVE_PATH MEKLIB_PREFIX_FROM_PC ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_PREFIX})
file(RELATIVE_PATH MEKLIB_HEADERS_FROM_PC ${CMAKE_INSTALL_FULL_LIBDIR}/pkgconfig ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(cmake/meklib.pc.in meklib.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/meklib.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)
