# CMake makes folders with the umask of whoever installs, which may shut others out.
install(CODE "set(folders ${CMAKE_INSTALL_BINDIR} ${CMAKE_INSTALL_INCLUDEDIR} ${CMAKE_INSTALL_LIBDIR}/pkgconfig)")
install(CODE [[
  list(TRANSFORM folders PREPEND "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/")
  execute_process(COMMAND sh -c "umask 022 && mkdir -p \"$@\"" sh ${folders})
]])

install(TARGETS qvxruvogen11)
install(DIRECTORY include/qvx DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

file(GLOB tools CONFIGURE_DEPENDS tools/*.cpp)
foreach(tool ${tools})
  cmake_path(GET tool STEM name)
  install(TARGETS tools_${name})
endforeach()

file(RELATIVE_PATH to_prefix /${CMAKE_INSTALL_LIBDIR}/pkgconfig /)
configure_file(cmake/qvxruvogen11.pc.in qvxruvogen11.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/qvxruvogen11.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The state directory, with the folders of local sockets and of challenges, open to every user as the library
# itself makes them.
install(CODE [[
  set(state "$ENV{DESTDIR}/var/lib/qvxruvogen11")
  execute_process(COMMAND sh -c "umask 022 && install -d -m 755 '${state}' && install -d -m 1777 '${state}/sockets' && install -d -m 1733 '${state}/challenges'"
                  RESULT_VARIABLE result ERROR_QUIET)
  if(result)
    message(WARNING "${state} cannot be made: programs will need QVX_STATE_DIR")
  endif()
]])
