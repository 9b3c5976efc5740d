# One static library `zel_NAME` for each folder of src/, one test program `test_NAME` for its
# mirror in tests/, and one benchmark program `bench_NAME` from bench/NAME.cpp and bench/NAME/.

if(ZEL_TESTS)
  enable_testing()
  find_package(GTest REQUIRED)
  include(GoogleTest)
endif()
if(ZEL_TESTS OR ZEL_BENCH)
  file(GLOB support CONFIGURE_DEPENDS tests/support/*.cpp)
  add_library(zel_test_support STATIC ${support})
  target_include_directories(zel_test_support PUBLIC tests src include)
endif()

function(zel_folder name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS src/${name}/*.cpp)
  if(name STREQUAL "platform")
    # The sound back ends are a library of their own, which only their users link.
    set(sound ${sources})
    list(FILTER sound INCLUDE REGEX "/src/platform/audio/")
    list(REMOVE_ITEM sources ${sound})
  endif()
  if(sources)
    add_library(zel_${name} STATIC ${sources})
    target_include_directories(zel_${name} PUBLIC src include)
    target_link_libraries(zel_${name} PUBLIC ${ARGN})
  else()
    add_library(zel_${name} INTERFACE)
    target_include_directories(zel_${name} INTERFACE src include)
    target_link_libraries(zel_${name} INTERFACE ${ARGN})
  endif()

  if(name STREQUAL "vcodec")  # its kernels gain a tenth from loops unrolled
    target_compile_options(zel_vcodec PRIVATE $<$<CONFIG:RelWithDebInfo,Release>:-O3>)
  endif()

  if(sound)
    add_library(zel_sound STATIC ${sound})
    target_link_libraries(zel_sound PUBLIC zel_platform PkgConfig::PULSE)
  endif()

  file(GLOB_RECURSE tests CONFIGURE_DEPENDS tests/${name}/*_test.cpp)
  if(ZEL_TESTS AND tests)
    add_executable(test_${name} ${tests})
    if(name STREQUAL "platform")
      target_link_libraries(test_${name} PRIVATE zel_sound)
    endif()
    target_link_libraries(test_${name} PRIVATE zel_${name} zel_test_support GTest::gmock GTest::gtest_main)
    target_compile_definitions(test_${name} PRIVATE
      ZEL_TEST_DATA="${CMAKE_CURRENT_SOURCE_DIR}/tests/data")
    # FFmpeg checks the codecs from outside.
    if(name MATCHES "^(codecs|vcodec)$")
      target_link_libraries(test_${name} PRIVATE PkgConfig::FFMPEG)
    endif()
    # Sound in real time bears no neighbours: these run alone.
    set(real_time "Pulse*:SpeechEnhDevices*")
    if(name STREQUAL "engine")
      set(real_time "*")
    else()
      gtest_discover_tests(test_${name} TEST_PREFIX "${name}/" DISCOVERY_MODE PRE_TEST
        TEST_FILTER "-${real_time}" PROPERTIES TIMEOUT 300)
    endif()
    if(name MATCHES "^(platform|audiodev|audio|engine)$")
      gtest_discover_tests(test_${name} TEST_PREFIX "${name}/" DISCOVERY_MODE PRE_TEST
        TEST_FILTER "${real_time}" TEST_LIST test_${name}_REAL_TIME
        PROPERTIES TIMEOUT 300 RUN_SERIAL TRUE)
    endif()
  endif()

  file(GLOB benches CONFIGURE_DEPENDS bench/${name}.cpp bench/${name}/*.cpp)
  if(ZEL_BENCH AND benches)
    find_package(benchmark REQUIRED)
    add_executable(bench_${name} ${benches})
    target_link_libraries(bench_${name} PRIVATE zel_${name} zel_test_support benchmark::benchmark_main)
    if(name STREQUAL "vcodec")
      target_link_libraries(bench_${name} PRIVATE PkgConfig::FFMPEG)
    endif()
  endif()
endfunction()
