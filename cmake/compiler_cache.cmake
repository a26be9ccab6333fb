# A cache that ignores where the checkout lies, so that all checkouts beside each other share it.
find_program(CCACHE ccache)
if(CCACHE)
  cmake_path(GET PROJECT_SOURCE_DIR PARENT_PATH checkouts)
  set(cache ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${checkouts} CCACHE_NOHASHDIR=1 ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${cache})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${cache})
endif()
