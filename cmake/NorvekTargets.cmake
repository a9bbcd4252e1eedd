# How Norvek's libraries, programs and tests are built. A target gets every .cpp file in and below the folder
# of the calling CMakeLists.txt, except in subfolders that have their own CMakeLists.txt.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)

# Libraries are loaded from the program's folder, so all targets share one output folder.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_BUILD_RPATH_USE_ORIGIN ON)
set(CMAKE_INSTALL_RPATH "$ORIGIN")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

set(NORVEK_SANITIZE "" CACHE STRING "Sanitizers to build with, as for -fsanitize")

# Otherwise inline functions, templates and typeinfo would be merged between libraries, which would then share
# statics.
add_compile_options(-fvisibility=hidden -fvisibility-inlines-hidden)
# Assertions show source paths relative to the project. ccache makes the paths relative to the build folder.
cmake_path(RELATIVE_PATH CMAKE_SOURCE_DIR BASE_DIRECTORY ${CMAKE_BINARY_DIR} OUTPUT_VARIABLE from_build)
add_compile_options(-fmacro-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=${from_build}/=)
add_compile_options(-Wall -Wextra -Wpedantic -Wno-missing-field-initializers)
if(CMAKE_BUILD_TYPE STREQUAL "Release")
  add_compile_options(-Wno-restrict) # g++ 12 warns about its own std::string
endif()
if(NORVEK_SANITIZE)
  add_compile_options(-fsanitize=${NORVEK_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all
                      -Wno-restrict -Wno-maybe-uninitialized)
  add_link_options(-fsanitize=${NORVEK_SANITIZE})
endif()

include_directories(${CMAKE_SOURCE_DIR}/src)
find_package(Threads REQUIRED)

# Sets `out` to the sources that belong to the calling CMakeLists.txt.
function(norvek_sources out)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  file(GLOB_RECURSE lists *CMakeLists.txt)
  list(REMOVE_ITEM lists ${CMAKE_CURRENT_SOURCE_DIR}/CMakeLists.txt)
  foreach(list IN LISTS lists)
    cmake_path(GET list PARENT_PATH folder)
    foreach(source IN LISTS sources)
      cmake_path(IS_PREFIX folder ${source} belongs_to_other)
      if(belongs_to_other)
        list(REMOVE_ITEM sources ${source})
      endif()
    endforeach()
  endforeach()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# Embeds the target's four version numbers in its file, for platform::read_file_version.
function(_norvek_version target version)
  string(REPLACE "." ", " numbers ${version})
  set(VERSION_NUMBERS ${numbers})
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${target}_version.cpp)
  configure_file(${CMAKE_SOURCE_DIR}/cmake/version_note.cpp.in ${source} @ONLY)
  target_sources(${target} PRIVATE ${source})
endfunction()

# Exports only the symbols whose mangled names match the given patterns.
function(norvek_exports target)
  list(JOIN ARGN "; " exports)
  set(script ${CMAKE_CURRENT_BINARY_DIR}/${target}.exports)
  file(CONFIGURE OUTPUT ${script} CONTENT "{ global: @exports@; local: *; };\n" @ONLY)
  # Listing a symbol that the library does not define is an error.
  target_link_options(${target} PRIVATE "LINKER:--version-script=${script},--no-undefined-version")
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${script})
endfunction()

# norvek_plugin(corvale FILE Corvale.dll [VERSION a.b.c.d] [EXPORTS name...] [MORE_EXPORTS name...]
#               [LINK library...])
#
# Builds the shared library FILE. Its sources are compiled once, into corvale_objects, which both the library
# and its test program link. They use a namespace of the target's name. Without EXPORTS the library exports
# MORE_EXPORTS and the four plug-in functions, which serve the classes of its platform::library_classes().
function(norvek_plugin target)
  cmake_parse_arguments(arg "" "FILE;VERSION" "EXPORTS;MORE_EXPORTS;LINK" ${ARGN})
  if(NOT arg_VERSION)
    set(arg_VERSION ${PROJECT_VERSION})
  endif()
  norvek_sources(sources)
  if(NOT arg_EXPORTS)
    set(arg_EXPORTS DllGetClassObject DllCanUnloadNow DllRegisterServer DllUnregisterServer ${arg_MORE_EXPORTS})
    list(APPEND sources ${CMAKE_SOURCE_DIR}/cmake/plugin_exports.cpp)
  endif()
  add_library(${target}_objects OBJECT ${sources})
  target_link_libraries(${target}_objects PUBLIC ${arg_LINK})
  add_library(${target} SHARED)
  target_link_libraries(${target} PRIVATE ${target}_objects)
  set_target_properties(${target} PROPERTIES PREFIX "" OUTPUT_NAME ${arg_FILE} SUFFIX "" LINKER_LANGUAGE CXX)
  _norvek_version(${target} ${arg_VERSION})
  norvek_exports(${target} ${arg_EXPORTS})
endfunction()

# Links the process's heap, which must come before the C++ library. Sanitizer builds use the sanitizer's heap.
function(_norvek_heap target)
  if(TARGET yemmet AND NOT NORVEK_SANITIZE)
    target_link_libraries(${target} PRIVATE yemmet)
  endif()
endfunction()

# norvek_program(norvek [FILE Norvek] [VERSION a.b.c.d] [LINK library...])
function(norvek_program target)
  cmake_parse_arguments(arg "" "FILE;VERSION" "LINK" ${ARGN})
  if(NOT arg_VERSION)
    set(arg_VERSION ${PROJECT_VERSION})
  endif()
  norvek_sources(sources)
  add_executable(${target} ${sources})
  _norvek_heap(${target})
  target_link_libraries(${target} PRIVATE ${arg_LINK})
  if(arg_FILE)
    set_target_properties(${target} PROPERTIES OUTPUT_NAME ${arg_FILE})
  endif()
  _norvek_version(${target} ${arg_VERSION})
endfunction()

# norvek_test(platform_tests [LINK library...] [NEEDS target...])
#
# Builds one library's test program, which ctest runs as one test. NEEDS lists the targets it loads at run
# time.
function(norvek_test target)
  cmake_parse_arguments(arg "" "" "LINK;NEEDS" ${ARGN})
  norvek_sources(sources)
  add_executable(${target} ${sources})
  _norvek_heap(${target})
  target_link_libraries(${target} PRIVATE ${arg_LINK} test_support)
  if(arg_NEEDS)
    add_dependencies(${target} ${arg_NEEDS})
  endif()
  add_test(NAME ${target} COMMAND ${target})
  set_tests_properties(${target} PROPERTIES TIMEOUT 1200)
endfunction()

# norvek_script_test(service_tests test_service.py)
#
# Runs a Python script as one test, with Debian's own Python, which is the one that has Debian's packages. The script
# finds the programs in NORVEK_BIN. The storage service flushes to disk before each answer, so all folders are kept in
# memory.
function(norvek_script_test name script)
  add_test(NAME ${name} COMMAND /usr/bin/python3 -B ${CMAKE_CURRENT_SOURCE_DIR}/${script})
  set_tests_properties(${name} PROPERTIES TIMEOUT 1200
                       ENVIRONMENT "NORVEK_BIN=${CMAKE_RUNTIME_OUTPUT_DIRECTORY};TMPDIR=/dev/shm")
endfunction()
