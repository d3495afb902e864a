# nx_layer(NAME FOLDERS folders... USES libraries... [APART folders...])
#
# Makes the library nx_NAME from every source in the folders and those inside them, and the program
# nx_NAME_test from every *_test.cc there. Helpers that tests of several layers share stand in
# *_testing.h and .cc and are part of nx_NAME_testing; both exist only with NX_BUILD_TESTS. Others
# link the library as nx::NAME, from this tree or installed.
#
# With NX_COMPILE_TOGETHER, eight sources of the library are compiled as one, which takes a third of
# the time, since most of that is reading headers. In the folders behind APART, sources give the same
# names to different things, such as the fields of stored blocks, so each is compiled alone.
option(NX_COMPILE_TOGETHER "Compile several sources of a library at once" OFF)
function(nx_layer NAME)
  cmake_parse_arguments(LAYER "" "" "FOLDERS;USES;APART" ${ARGN})
  list(TRANSFORM LAYER_FOLDERS PREPEND ${PROJECT_SOURCE_DIR}/ OUTPUT_VARIABLE ROOTS)
  list(GET ROOTS 0 ROOT)
  list(TRANSFORM ROOTS APPEND /*.cc OUTPUT_VARIABLE ALL_SOURCES)
  list(TRANSFORM ROOTS APPEND /*.h OUTPUT_VARIABLE ALL_HEADERS)
  list(TRANSFORM ROOTS APPEND /*_test.cc OUTPUT_VARIABLE ALL_TESTS)
  list(TRANSFORM ROOTS APPEND /*_testing.cc OUTPUT_VARIABLE ALL_TESTING)
  file(GLOB_RECURSE SOURCES CONFIGURE_DEPENDS ${ALL_SOURCES})
  file(GLOB_RECURSE HEADERS CONFIGURE_DEPENDS ${ALL_HEADERS})
  file(GLOB_RECURSE TESTS CONFIGURE_DEPENDS ${ALL_TESTS})
  file(GLOB_RECURSE TESTING CONFIGURE_DEPENDS ${ALL_TESTING})
  set(TESTING_HEADERS ${HEADERS})
  list(FILTER TESTING_HEADERS INCLUDE REGEX "_testing\\.h$")
  list(REMOVE_ITEM SOURCES ${TESTS} ${TESTING} "")
  list(REMOVE_ITEM HEADERS ${TESTING_HEADERS} "")

  if(SOURCES)
    add_library(nx_${NAME} STATIC ${SOURCES})
    nx_use_precompiled(nx_${NAME} engine)
    if(NX_COMPILE_TOGETHER)
      set_target_properties(nx_${NAME} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 8)
      foreach(FOLDER IN LISTS LAYER_APART)
        set(ALONE ${SOURCES})
        list(FILTER ALONE INCLUDE REGEX "/${FOLDER}/")
        set_source_files_properties(${ALONE} PROPERTIES SKIP_UNITY_BUILD_INCLUSION ON)
      endforeach()
    endif()
    set(KIND PUBLIC)
  else()
    add_library(nx_${NAME} INTERFACE)
    set(KIND INTERFACE)
  endif()
  add_library(nx::${NAME} ALIAS nx_${NAME})
  set_target_properties(nx_${NAME} PROPERTIES EXPORT_NAME ${NAME})
  target_compile_features(nx_${NAME} ${KIND} cxx_std_20)
  target_link_libraries(nx_${NAME} ${KIND} ${LAYER_USES})
  # As a file set, the headers are installed, and all_verify_interface_header_sets compiles each alone.
  target_sources(nx_${NAME} ${KIND} FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR} FILES ${HEADERS})
  install(TARGETS nx_${NAME} EXPORT kantora_engine ARCHIVE COMPONENT embedding
          FILE_SET HEADERS COMPONENT embedding)
  if(NOT NX_BUILD_TESTS)
    return()
  endif()

  set(SUPPORT nx_${NAME})
  foreach(USED IN LISTS LAYER_USES)
    if(TARGET ${USED}_testing)
      list(APPEND SUPPORT ${USED}_testing)
    endif()
  endforeach()
  if(TESTING OR TESTING_HEADERS)
    add_library(nx_${NAME}_testing STATIC ${TESTING} ${PROJECT_BINARY_DIR}/nothing.cc)
    target_link_libraries(nx_${NAME}_testing PUBLIC ${SUPPORT} GTest::gtest)
    target_sources(nx_${NAME}_testing PUBLIC FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR}
                   FILES ${TESTING_HEADERS})
    nx_use_precompiled(nx_${NAME}_testing tests)
    set(SUPPORT nx_${NAME}_testing)
  endif()
  if(TESTS)
    add_executable(nx_${NAME}_test ${TESTS})
    target_link_libraries(nx_${NAME}_test PRIVATE ${SUPPORT} GTest::gmock GTest::gtest_main)
    nx_use_precompiled(nx_${NAME}_test tests)
    gtest_discover_tests(nx_${NAME}_test TEST_PREFIX ${NAME}. DISCOVERY_MODE PRE_TEST
                         WORKING_DIRECTORY ${ROOT} PROPERTIES TIMEOUT 300)
  endif()
endfunction()
