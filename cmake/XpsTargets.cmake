# One folder, one target. A folder's CMakeLists.txt names what it links and nothing else.

# Adds every folder at or below the given ones that has a CMakeLists.txt.
function(xps_add_folders)
  foreach(root IN LISTS ARGN)
    file(GLOB_RECURSE lists CONFIGURE_DEPENDS "${PROJECT_SOURCE_DIR}/${root}/CMakeLists.txt")
    foreach(list IN LISTS lists)
      get_filename_component(folder "${list}" DIRECTORY)
      add_subdirectory("${folder}")
    endforeach()
  endforeach()
endfunction()

# Sets `path` (font/engine), `name` (font_engine) and `sources` for the current folder. The sources are the
# files below it, less those of subfolders that are targets of their own.
macro(_xps_describe_folder)
  file(RELATIVE_PATH path "${PROJECT_SOURCE_DIR}" "${CMAKE_CURRENT_SOURCE_DIR}")
  string(REGEX REPLACE "^(src|tests)/" "" path "${path}")
  string(REPLACE "/" "_" name "${path}")
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE "${CMAKE_CURRENT_SOURCE_DIR}" *.cpp *.c)
  file(GLOB_RECURSE nested RELATIVE "${CMAKE_CURRENT_SOURCE_DIR}" CMakeLists.txt)
  foreach(list IN LISTS nested)
    get_filename_component(subfolder "${list}" DIRECTORY)
    if(subfolder)
      list(FILTER sources EXCLUDE REGEX "^${subfolder}/")
    endif()
  endforeach()
endmacro()

# xps_library([LINKS target...] [PRIVATE_LINKS target...] [OPTIONS compiler-option...])
#
# The current folder as a static library. Its include directory holds a link to this folder alone, so a file
# can include only from the folders that its target links: a wrong-way include does not build.
function(xps_library)
  cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LINKS;PRIVATE_LINKS;OPTIONS")
  _xps_describe_folder()

  set(view "${PROJECT_BINARY_DIR}/layers/${name}")
  get_filename_component(parent "${view}/${path}" DIRECTORY)
  file(MAKE_DIRECTORY "${parent}")
  file(CREATE_LINK "${CMAKE_CURRENT_SOURCE_DIR}" "${view}/${path}" SYMBOLIC)

  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC "${view}")
    target_link_libraries(${name} PUBLIC ${arg_LINKS} PRIVATE ${arg_PRIVATE_LINKS})
    target_compile_options(${name} PRIVATE ${arg_OPTIONS})
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE "${view}")
    target_link_libraries(${name} INTERFACE ${arg_LINKS})
  endif()
endfunction()

# xps_tests(LINKS target... [DEPENDS target...])
#
# The current folder as one GoogleTest program, labelled with the name of the folder that it tests.
# XPS_SOURCE_DIR and XPS_BIN_DIR reach the tests through support/basic/testFolders.h.
function(xps_tests)
  cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "LINKS;DEPENDS")
  _xps_describe_folder()

  add_executable(${name}_test ${sources})
  set_target_properties(${name}_test PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${PROJECT_BINARY_DIR}/tests")
  target_link_libraries(${name}_test PRIVATE ${arg_LINKS} support_basic GTest::gmock GTest::gtest_main)
  # Test bodies are long and run once: optimising them costs more than it saves.
  target_compile_options(${name}_test PRIVATE -Og)
  if(arg_DEPENDS)
    add_dependencies(${name}_test ${arg_DEPENDS})
  endif()
  string(REGEX REPLACE "/.*" "" label "${path}")
  gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 NO_PRETTY_VALUES
                       PROPERTIES LABELS ${label} TIMEOUT 300)
endfunction()

add_library(builtin_resources INTERFACE)

# xps_resources(<target> <type> <file>...)
#
# Builds files into the program as resources of one type, named by their file names; palResourceLoad finds
# them in this module. The files may be generated in the current folder. Link <target> directly from each
# program or shared library that needs them, or link builtin_resources for all that there are.
function(xps_resources target type)
  set(blobs "")
  set(rows "")
  set(files "")
  foreach(file IN LISTS ARGN)
    get_filename_component(file "${file}" ABSOLUTE)
    get_filename_component(resource "${file}" NAME)
    string(MAKE_C_IDENTIFIER "${target}_${resource}" symbol)
    string(APPEND blobs "PAL_EMBED_FILE(${symbol}, \"${file}\");\n")
    string(APPEND rows "    {\"${type}\", \"${resource}\", ${symbol}, size_t(${symbol}_end - ${symbol})},\n")
    list(APPEND files "${file}")
  endforeach()
  set(source "${CMAKE_CURRENT_BINARY_DIR}/${target}.cpp")
  file(CONFIGURE OUTPUT "${source}" @ONLY CONTENT [[
#include "platform/palResource.h"
@blobs@
static const VnxResource_t kResources[] = {
@rows@};
static const palResourceRegistration kRegistration(kResources);
]])
  set_source_files_properties("${source}" PROPERTIES OBJECT_DEPENDS "${files}")
  add_library(${target} OBJECT "${source}")
  target_link_libraries(${target} PUBLIC platform)
  # A compiler cache cannot see the embedded files change.
  set_target_properties(${target} PROPERTIES CXX_COMPILER_LAUNCHER "")
  target_link_libraries(builtin_resources INTERFACE $<TARGET_OBJECTS:${target}>)
  add_dependencies(builtin_resources ${target})
endfunction()
