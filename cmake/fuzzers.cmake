# Only with the preset `fuzz`: one program for each file of fuzz/, fed by libFuzzer.
file(GLOB files CONFIGURE_DEPENDS fuzz/*.cpp)
foreach(file ${files})
  cmake_path(GET file STEM name)
  add_executable(fuzz_${name} ${file})
  set_target_properties(fuzz_${name} PROPERTIES OUTPUT_NAME ${name}
                        RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/fuzz)
  target_link_libraries(fuzz_${name} PRIVATE inside)
  target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
endforeach()
