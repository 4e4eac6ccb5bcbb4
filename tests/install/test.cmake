# Installs into a fresh prefix, moves that elsewhere, and builds the client with it by find_package and by pkg-config.
set(work ${build}/tests/install/work)
set(source ${CMAKE_CURRENT_LIST_DIR}/client)
file(REMOVE_RECURSE ${work})
execute_process(COMMAND ${CMAKE_COMMAND} --install ${build} --config "${config}" --prefix ${work}/installed
                OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
file(RENAME ${work}/installed ${work}/prefix)

function(expect_products)
  execute_process(COMMAND ${ARGN} ${sample} OUTPUT_VARIABLE products COMMAND_ERROR_IS_FATAL ANY)
  if(NOT products STREQUAL "Plate\nPin\nPinned plate\n")
    message(FATAL_ERROR "${ARGV0} printed: ${products}")
  endif()
endfunction()

# The program gets into bin, whatever the configuration.
function(configure_client folder config)
  execute_process(COMMAND ${CMAKE_COMMAND} -S ${source} -B ${folder} -G ${generator}
                          -D CMAKE_TOOLCHAIN_FILE=${toolchain} -D CMAKE_CXX_COMPILER=${compiler}
                          -D CMAKE_CXX_FLAGS=${flags} -D CMAKE_BUILD_TYPE=${config}
                          -D CMAKE_RUNTIME_OUTPUT_DIRECTORY=${folder}/bin/$<1:> -D CMAKE_PREFIX_PATH=${work}/prefix ${ARGN}
                  COMMAND_ERROR_IS_FATAL ANY)
endfunction()
function(build_client folder config)
  configure_client(${folder} "${config}")
  execute_process(COMMAND ${CMAKE_COMMAND} --build ${folder} --config "${config}" ${ARGN})
endfunction()

build_client(${work}/client "${config}" COMMAND_ERROR_IS_FATAL ANY)
expect_products(${emulator} ${work}/client/bin/client${suffix})

# A project that has this one as a part gets the library, but neither tests nor files to install. To build all that once
# more would take too long.
configure_client(${work}/parent "${config}" -D subproject=${CMAKE_CURRENT_LIST_DIR}/../..)
execute_process(COMMAND ${CMAKE_COMMAND} --install ${work}/parent --prefix ${work}/parent/installed
                OUTPUT_QUIET COMMAND_ERROR_IS_FATAL ANY)
file(GLOB_RECURSE surplus ${work}/parent/installed/* ${work}/parent/CTestTestfile.cmake)
if(surplus)
  message(FATAL_ERROR "The parent got ${surplus}")
endif()

if(msvc)
  set(other Debug)
  if(config STREQUAL "Debug")
    set(other Release)
  endif()
  build_client(${work}/other ${other} OUTPUT_FILE ${work}/linker.txt ERROR_FILE ${work}/linker.txt)
  file(READ ${work}/linker.txt said)
  if(NOT said MATCHES "veld_(debug|release)_build_needed")
    message(FATAL_ERROR "A ${other} program with the ${config} library:\n${said}")
  endif()
endif()

find_program(pkg_config pkg-config)
if(NOT pkg_config OR suffix)  # not for Windows
  message(STATUS "no pkg-config here")
  return()
endif()
file(GLOB_RECURSE module ${work}/prefix/*/meklib.pc)
get_filename_component(modules ${module} DIRECTORY)
get_filename_component(libraries ${modules} DIRECTORY)
set(ENV{PKG_CONFIG_PATH} ${modules})
execute_process(COMMAND ${pkg_config} --cflags --libs meklib OUTPUT_VARIABLE found
                OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
separate_arguments(options UNIX_COMMAND "${flags} ${source}/client.cpp ${found}")
execute_process(COMMAND ${compiler} -std=c++17 -o ${work}/client_by_pkg_config ${options}
                COMMAND_ERROR_IS_FATAL ANY)
expect_products(${CMAKE_COMMAND} -E env LD_LIBRARY_PATH=${libraries} ${work}/client_by_pkg_config)
