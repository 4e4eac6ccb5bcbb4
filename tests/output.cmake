# Runs a program, which must succeed and print what is expected: ctest itself asks for only one of the two.
execute_process(COMMAND ${emulator} ${program} ${arguments} OUTPUT_VARIABLE printed COMMAND_ECHO STDOUT COMMAND_ERROR_IS_FATAL ANY)
if(NOT printed MATCHES "${expected}")
  message(FATAL_ERROR "It printed\n${printed}\ninstead of\n${expected}")
endif()
