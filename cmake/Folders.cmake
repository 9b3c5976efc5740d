# One static library `zel_NAME` for each folder of src/, one test program `test_NAME` for its
# mirror in tests/, and one benchmark program `bench_NAME` from bench/NAME.cpp and bench/NAME/.
# The slash of a folder in a folder becomes `_`.

if(ZEL_TESTS)
  enable_testing()
  find_package(GTest REQUIRED)
  include(GoogleTest)
endif()
if(ZEL_BENCH)
  find_package(benchmark REQUIRED)
endif()
if(ZEL_TESTS OR ZEL_BENCH)
  file(GLOB support CONFIGURE_DEPENDS tests/support/*.cpp)
  add_library(zel_test_support STATIC ${support})
  target_include_directories(zel_test_support PUBLIC tests src include)
  target_compile_definitions(zel_test_support PUBLIC
    ZEL_TEST_DATA="${CMAKE_CURRENT_SOURCE_DIR}/tests/data")

  # Sound cards without hardware, which ALSA loads.
  add_library(zel_card_plugin MODULE tests/support/card/card_plugin.cpp)
  set_target_properties(zel_card_plugin PROPERTIES CXX_VISIBILITY_PRESET default)
  target_link_libraries(zel_card_plugin PRIVATE PkgConfig::ALSA)
  target_compile_definitions(zel_card_plugin PRIVATE PIC)  # asked by ALSA's header
  target_compile_definitions(zel_test_support PRIVATE
    ZEL_CARD_PLUGIN="$<TARGET_FILE:zel_card_plugin>")
  add_dependencies(zel_test_support zel_card_plugin)
endif()

# zel_folder(NAME
#   USES folder...       declared above it; what they use is reached as well
#   LINKS library...     of others
#   EXCEPT folder...     within it, which are declared on their own
#   OPTIONS option...    to compile an optimised build with
#   TEST_LINKS library...
#   RUNS_ALONE pattern   tests that bear no neighbours: sound in real time, windows on one screen
#   REAL_TIME pattern)   others that wait for threads, sockets or the clock
# Both kinds may stumble on a busy machine, and have the label `real-time`.
function(zel_folder name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "RUNS_ALONE;REAL_TIME"
    "USES;LINKS;EXCEPT;OPTIONS;TEST_LINKS")
  string(REPLACE "/" "_" target ${name})
  set(used ${arg_USES})
  list(TRANSFORM used REPLACE "/" "_")
  list(TRANSFORM used PREPEND zel_)

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${name}/*.cpp src/${name}/*.h)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${name}/*_test.cpp)
  file(GLOB benches CONFIGURE_DEPENDS bench/${name}.cpp bench/${name}/*.cpp)
  foreach(inner ${arg_EXCEPT})
    list(FILTER sources EXCLUDE REGEX "/src/${name}/${inner}/")
    list(FILTER tests EXCLUDE REGEX "/tests/${name}/${inner}/")
  endforeach()

  zel_check_includes(${name} "${arg_USES}" "${arg_EXCEPT}" "${sources}")
  add_library(zel_${target} STATIC ${sources} ${ZEL_INCLUDES_CHECKED})
  set_target_properties(zel_${target} PROPERTIES LINKER_LANGUAGE CXX)  # also without a source yet
  target_include_directories(zel_${target} PUBLIC src include)
  target_link_libraries(zel_${target} PUBLIC ${used} ${arg_LINKS})
  target_compile_options(zel_${target} PRIVATE
    "$<$<CONFIG:RelWithDebInfo,Release>:${arg_OPTIONS}>")

  if(ZEL_TESTS AND tests)
    add_executable(test_${target} ${tests})
    target_link_libraries(test_${target} PRIVATE zel_${target} zel_test_support ${arg_TEST_LINKS}
      GTest::gmock GTest::gtest_main)
    if(NOT arg_RUNS_ALONE STREQUAL "*")
      zel_tests(${name} OTHERS "-${arg_RUNS_ALONE}:${arg_REAL_TIME}" TIMEOUT 1200)
    endif()
    if(arg_REAL_TIME)
      zel_tests(${name} REAL_TIME "${arg_REAL_TIME}-${arg_RUNS_ALONE}" TIMEOUT 1200
        LABELS real-time)
    endif()
    if(arg_RUNS_ALONE)
      zel_tests(${name} ALONE "${arg_RUNS_ALONE}" TIMEOUT 300 LABELS real-time RUN_SERIAL TRUE)
    endif()
  endif()

  if(ZEL_BENCH AND benches)
    add_executable(bench_${target} ${benches})
    target_link_libraries(bench_${target} PRIVATE zel_${target} zel_test_support ${arg_TEST_LINKS}
      benchmark::benchmark_main)
  endif()
endfunction()

# Those tests of a folder that a filter lets through, with these properties.
function(zel_tests name kind filter)
  string(REPLACE "/" "_" target ${name})
  gtest_discover_tests(test_${target} TEST_PREFIX "${name}/" TEST_LIST test_${target}_${kind}
    DISCOVERY_MODE PRE_TEST TEST_FILTER "${filter}" PROPERTIES ${ARGN})
endfunction()

# All folders share one include directory, so the compiler would let an include go up: a search does
# not, before anything of the folder is compiled. Sets ZEL_INCLUDES_CHECKED to its stamp.
function(zel_check_includes name uses inner files)
  string(REPLACE ";" "|" inner "${inner}")
  set(reached "${name}/(?!(${inner})/)")
  foreach(folder ${uses})
    get_property(further GLOBAL PROPERTY ZEL_REACHED_${folder})
    list(APPEND reached ${further})
  endforeach()
  list(REMOVE_DUPLICATES reached)
  set_property(GLOBAL PROPERTY ZEL_REACHED_${name} "${reached}")

  string(REPLACE ";" "|" allowed "${reached}")
  set(check ${CMAKE_CURRENT_SOURCE_DIR}/cmake/check-includes)
  set(stamp ${CMAKE_CURRENT_BINARY_DIR}/includes/${name}/checked)
  add_custom_command(OUTPUT ${stamp} VERBATIM
    COMMAND ${check} ${stamp} "${allowed}" ${files}
    DEPENDS ${check} ${files}
    COMMENT "Checking the includes of ${name}/")
  set(ZEL_INCLUDES_CHECKED ${stamp} PARENT_SCOPE)
endfunction()
