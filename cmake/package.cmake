# What `cmake --install` adds to the libraries, headers and programs, so that another project finds them:
#
#   find_package(kantora_engine REQUIRED)
#   target_link_libraries(my_program PRIVATE nx::sql)
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)
set(FOLDER ${CMAKE_INSTALL_LIBDIR}/cmake/kantora_engine)
install(EXPORT kantora_engine NAMESPACE nx:: DESTINATION ${FOLDER} COMPONENT embedding
        FILE kantora_engine_targets.cmake)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/kantora_engineConfigVersion.cmake
                                 COMPATIBILITY SameMajorVersion)
install(FILES cmake/kantora_engineConfig.cmake ${PROJECT_BINARY_DIR}/kantora_engineConfigVersion.cmake
        DESTINATION ${FOLDER} COMPONENT embedding)
