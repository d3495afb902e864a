# Reading the standard library takes half of the compiler's time, so the presets let it do that once.
# Every source still includes what it uses: a build without NX_PRECOMPILE shows where one doesn't.
file(CONFIGURE OUTPUT nothing.cc CONTENT "")  # for libraries that are all headers
option(NX_PRECOMPILE "Compile the headers of the libraries once" OFF)

if(NX_PRECOMPILE)
  if(CCACHE)
    list(PREPEND CMAKE_CXX_COMPILER_LAUNCHER env
         CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime)
  endif()
  set(HEADERS <algorithm> <array> <atomic> <bit> <chrono> <cmath> <condition_variable> <deque>
      <functional> <map> <memory> <mutex> <optional> <ranges> <set> <shared_mutex> <span> <string>
      <thread> <unordered_map> <unordered_set> <utility> <variant> <vector> <fmt/format.h>)
  set(KINDS engine)
  if(NX_BUILD_TESTS)
    list(APPEND KINDS tests)
  endif()
  foreach(KIND IN LISTS KINDS)
    add_library(nx_precompiled_${KIND} STATIC ${PROJECT_BINARY_DIR}/nothing.cc)
    target_link_libraries(nx_precompiled_${KIND} PRIVATE fmt::fmt)
    target_precompile_headers(nx_precompiled_${KIND} PRIVATE ${HEADERS})
  endforeach()
  if(NX_BUILD_TESTS)
    target_link_libraries(nx_precompiled_tests PRIVATE GTest::gmock)
    target_precompile_headers(nx_precompiled_tests PRIVATE <random> <gmock/gmock.h> <gtest/gtest.h>)
  endif()
endif()

# nx_use_precompiled(TARGET engine|tests)
function(nx_use_precompiled TARGET KIND)
  if(NX_PRECOMPILE)
    target_precompile_headers(${TARGET} REUSE_FROM nx_precompiled_${KIND})
  endif()
endfunction()
