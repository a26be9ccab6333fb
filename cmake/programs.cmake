# Everything that links the library, found by its place: a file added to one of these folders needs no entry.

# One program for each file of a folder, against the shared library as callers use it.
function(add_programs folder)
  file(GLOB files CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/*.c)
  foreach(file ${files})
    cmake_path(GET file STEM name)
    string(REPLACE / _ target ${folder}_${name})
    add_executable(${target} ${file})
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${name}
                          RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/${folder})
    target_link_libraries(${target} PRIVATE qvxruvogen11 ${ARGN})
  endforeach()
endfunction()

add_programs(tools)
add_programs(examples)
add_programs(tests/programs)  # that tests start

find_package(benchmark REQUIRED)
find_package(spdlog REQUIRED)
find_package(LibXml2 REQUIRED)
add_programs(bench benchmark::benchmark spdlog::spdlog_header_only LibXml2::LibXml2 OpenSSL::Crypto)

# Its baseline is no package that everybody needs: built only where that is installed.
find_library(KRONOSNET knet)
if(KRONOSNET)
  target_link_libraries(bench_ha_layer PRIVATE ${KRONOSNET})
else()
  set_target_properties(bench_ha_layer PROPERTIES EXCLUDE_FROM_ALL TRUE)
endif()

enable_testing()
find_package(GTest REQUIRED)
include(GoogleTest)

file(GLOB support CONFIGURE_DEPENDS tests/support/*.cpp)
add_library(test_support STATIC ${support})
target_include_directories(test_support PUBLIC tests)
target_link_libraries(test_support PUBLIC GTest::gmock)
# Tests can let allocations fail (tests/support/short_of_memory.cpp).
target_link_options(test_support INTERFACE
                    -Wl,-u,__wrap_malloc,--wrap=malloc,--wrap=calloc,--wrap=realloc,--wrap=strdup)

# One test program for each folder that holds tests; ctest runs each test in a process of its own.
file(GLOB_RECURSE test_files RELATIVE ${PROJECT_SOURCE_DIR}/tests CONFIGURE_DEPENDS tests/*.cpp)
foreach(file ${test_files})
  cmake_path(GET file PARENT_PATH folder)
  list(APPEND test_folders ${folder})
endforeach()
list(REMOVE_DUPLICATES test_folders)
list(REMOVE_ITEM test_folders support programs)
foreach(folder ${test_folders})
  string(REPLACE / _ name test_${folder})
  file(GLOB files CONFIGURE_DEPENDS tests/${folder}/*.cpp)
  add_executable(${name} ${files})
  set(properties TIMEOUT 900)
  if(folder STREQUAL interface)
    target_link_libraries(${name} PRIVATE test_support qvxruvogen11)
  else()
    target_link_libraries(${name} PRIVATE test_support inside)
  endif()
  if(folder MATCHES "^(css|interface)$")
    # A fork of a program with most of the library takes more locks than the thread sanitizer can compare.
    list(APPEND properties ENVIRONMENT TSAN_OPTIONS=detect_deadlocks=0)
  endif()
  gtest_discover_tests(${name} TEST_PREFIX ${folder}/ DISCOVERY_MODE PRE_TEST PROPERTIES ${properties})
endforeach()

add_test(NAME interface/exports COMMAND ${PROJECT_SOURCE_DIR}/tests/interface/exports.sh
         $<TARGET_FILE:qvxruvogen11>)
add_test(NAME interface/headers COMMAND ${PROJECT_SOURCE_DIR}/tests/interface/headers.sh)
add_test(NAME interface/one_definition COMMAND ${PROJECT_SOURCE_DIR}/tests/interface/one_definition.sh)
add_test(NAME interface/stays_loaded COMMAND ${PROJECT_SOURCE_DIR}/tests/interface/stays_loaded.sh
         $<TARGET_FILE:qvxruvogen11>)
add_test(NAME interface/thread_storage COMMAND ${PROJECT_SOURCE_DIR}/tests/interface/thread_storage.sh
         $<TARGET_FILE:qvxruvogen11>)
