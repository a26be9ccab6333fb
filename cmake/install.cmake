install(TARGETS qvxruvogen11)
install(DIRECTORY include/qvx DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

file(GLOB tools CONFIGURE_DEPENDS tools/*.cpp)
foreach(tool ${tools})
  cmake_path(GET tool STEM name)
  install(TARGETS tools_${name})
endforeach()

configure_file(cmake/qvxruvogen11.pc.in qvxruvogen11.pc @ONLY)
install(FILES ${PROJECT_BINARY_DIR}/qvxruvogen11.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The state directory, with the folder of local sockets open to every user as /tmp is.
install(CODE [[
  set(state "$ENV{DESTDIR}/var/lib/qvxruvogen11")
  file(MAKE_DIRECTORY ${state}/sockets)
  execute_process(COMMAND chmod 755 ${state} COMMAND_ERROR_IS_FATAL ANY)
  execute_process(COMMAND chmod 1777 ${state}/sockets COMMAND_ERROR_IS_FATAL ANY)
]])
