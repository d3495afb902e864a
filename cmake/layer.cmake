# nx_layer(NAME FOLDER folder USES libraries...)
#
# Makes the library nx_NAME from every source in the folder and those inside it, and the program
# nx_NAME_test from every *_test.cc there. Helpers that tests of several layers share stand in
# *_testing.cc and are part of nx_NAME_testing. A folder without sources makes nothing yet, and the
# layers above it see through it to what it uses.
function(nx_layer NAME)
  cmake_parse_arguments(LAYER "" "FOLDER" "USES" ${ARGN})
  set(ROOT ${PROJECT_SOURCE_DIR}/${LAYER_FOLDER})
  file(GLOB_RECURSE SOURCES CONFIGURE_DEPENDS ${ROOT}/*.cc)
  file(GLOB_RECURSE HEADERS CONFIGURE_DEPENDS ${ROOT}/*.h)
  file(GLOB_RECURSE TESTS CONFIGURE_DEPENDS ${ROOT}/*_test.cc)
  file(GLOB_RECURSE TESTING CONFIGURE_DEPENDS ${ROOT}/*_testing.cc)
  list(REMOVE_ITEM SOURCES ${TESTS} ${TESTING} "")

  if(SOURCES)
    add_library(nx_${NAME} STATIC ${SOURCES})
    set(KIND PUBLIC)
  else()
    add_library(nx_${NAME} INTERFACE)
    set(KIND INTERFACE)
  endif()
  target_include_directories(nx_${NAME} ${KIND} ${PROJECT_SOURCE_DIR})
  target_link_libraries(nx_${NAME} ${KIND} ${LAYER_USES})
  if(HEADERS)
    # Lets all_verify_interface_header_sets compile each header alone.
    target_sources(nx_${NAME} ${KIND} FILE_SET HEADERS BASE_DIRS ${PROJECT_SOURCE_DIR} FILES ${HEADERS})
  endif()

  set(SUPPORT nx_${NAME})
  foreach(USED IN LISTS LAYER_USES)
    if(TARGET ${USED}_testing)
      list(APPEND SUPPORT ${USED}_testing)
    endif()
  endforeach()
  if(TESTING)
    add_library(nx_${NAME}_testing STATIC ${TESTING})
    target_link_libraries(nx_${NAME}_testing PUBLIC ${SUPPORT} GTest::gtest)
    set(SUPPORT nx_${NAME}_testing)
  endif()
  if(TESTS)
    add_executable(nx_${NAME}_test ${TESTS})
    target_link_libraries(nx_${NAME}_test PRIVATE ${SUPPORT} GTest::gmock GTest::gtest_main)
    gtest_discover_tests(nx_${NAME}_test TEST_PREFIX ${NAME}. DISCOVERY_MODE PRE_TEST
                         WORKING_DIRECTORY ${ROOT} PROPERTIES TIMEOUT 300)
  endif()
endfunction()
