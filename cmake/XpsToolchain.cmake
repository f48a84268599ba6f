# Language level, warnings and code generation for every target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_C_STANDARD 99)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_C_FLAGS_RELEASE "-O2 -DNDEBUG")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")

set(XPS_BIN_DIR "${PROJECT_BINARY_DIR}/bin")

# Pixels must not depend on the compiler's choice of fused operations.
add_compile_options(-ffp-contract=off)
add_compile_options(-Wall -Wextra -Wno-missing-field-initializers $<$<COMPILE_LANGUAGE:CXX>:-Woverloaded-virtual>)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
  # g++ 12 reports these inside its own std::string, std::vector and std::optional.
  add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-stringop-overread
                      -Wno-array-bounds)
endif()
if(XPS_WERROR)
  add_compile_options(-Werror)
endif()

if(XPS_SANITIZE)
  add_compile_options(-fsanitize=${XPS_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -O1 -g1)
  add_compile_definitions(_GLIBCXX_ASSERTIONS)
  add_link_options(-fsanitize=${XPS_SANITIZE})
endif()
if(XPS_SANITIZE MATCHES "thread")
  # The system's loader does not tell the sanitizer that it has unloaded a module, so memory that two threads use one
  # after the other looks shared: an empty module does it too.
  string(APPEND CMAKE_MODULE_LINKER_FLAGS " -Wl,-z,nodelete")
endif()

find_program(XPS_CCACHE ccache)
if(XPS_CCACHE)
  # Paths below the checkout are hashed as relative ones, so that checkouts share one cache.
  set(CMAKE_CXX_COMPILER_LAUNCHER env "CCACHE_BASEDIR=${PROJECT_SOURCE_DIR}" CCACHE_NOHASHDIR=1 "${XPS_CCACHE}")
endif()
