# What every folder's CMakeLists.txt uses: one library or program a folder, sources found by themselves.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

option(TAMREK_TESTS "Build the tests, the simulated servers and tamrek-probe" ON)
option(TAMREK_BENCH "Build the benchmarks" OFF)

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)

find_program(TAMREK_CCACHE ccache)
if(TAMREK_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${TAMREK_CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${TAMREK_CCACHE})
endif()
find_program(TAMREK_MOLD mold)
if(TAMREK_MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Fields left out of `{.url = …}` have their defaults; that is what the form is for. Around TRY, g++ 12 takes the
# short text inside a std::string for memory that must not be freed.
add_compile_options(
  "$<$<COMPILE_LANGUAGE:CXX>:-Wall;-Wextra;-Wno-missing-field-initializers;-Wno-free-nonheap-object>")

# tamrek_library(NAME [DEPENDS targets…] [PKG pkg-config modules…])
# Makes the library from all *.cpp of the folder. Headers are included as "folder/name.h".
function(tamrek_library name)
  cmake_parse_arguments(arg "" "" "DEPENDS;PKG" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  add_library(${name} STATIC ${sources})
  set_property(GLOBAL APPEND PROPERTY tamrek_libraries ${name})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${arg_DEPENDS} Threads::Threads)
  tamrek_use_pkg(${name} ${arg_PKG})
endfunction()

# tamrek_use_pkg(TARGET modules…) links pkg-config modules; their headers count as system headers.
function(tamrek_use_pkg target)
  foreach(module IN LISTS ARGN)
    string(MAKE_C_IDENTIFIER "pkg_${module}" id)
    if(NOT TARGET PkgConfig::${id})
      pkg_check_modules(${id} REQUIRED IMPORTED_TARGET GLOBAL ${module})
    endif()
    target_link_libraries(${target} PUBLIC PkgConfig::${id})
  endforeach()
endfunction()

# What the sanitizers should not report; leaks inside GLib are only known by their full stack.
set(tamrek_sanitizer
  LSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/sanitizer/leak.txt
  TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/sanitizer/thread.txt)

# tamrek_test(NAME DEPENDS targets… [KEYCHAIN] [DISPLAY]) makes test_NAME from the folder's *.cpp and
# registers it with CTest. KEYCHAIN runs it with a session bus and an unlocked keychain of its own, DISPLAY
# with a session bus and a screen of its own.
function(tamrek_test name)
  cmake_parse_arguments(arg "KEYCHAIN;DISPLAY" "PARTS" "DEPENDS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  add_executable(test_${name} ${sources})
  target_include_directories(test_${name} PRIVATE ${PROJECT_SOURCE_DIR}/tests)
  target_link_libraries(test_${name} PRIVATE ${arg_DEPENDS} GTest::gmock_main)
  set(command $<TARGET_FILE:test_${name}>)
  if(arg_KEYCHAIN)
    set(command ${PROJECT_SOURCE_DIR}/scripts/mit-schluesselbund ${command})
  endif()
  if(arg_DISPLAY)
    set(command ${PROJECT_SOURCE_DIR}/scripts/mit-bildschirm ${command})
  endif()
  if(NOT arg_PARTS)
    add_test(NAME ${name} COMMAND ${command})
    set_tests_properties(${name} PROPERTIES TIMEOUT 1800 ENVIRONMENT "${tamrek_sanitizer}")
    return()
  endif()
  math(EXPR last "${arg_PARTS} - 1")
  foreach(part RANGE ${last})
    add_test(NAME ${name}.${part} COMMAND ${command})
    set_tests_properties(${name}.${part} PROPERTIES TIMEOUT 1800
      ENVIRONMENT "${tamrek_sanitizer};GTEST_TOTAL_SHARDS=${arg_PARTS};GTEST_SHARD_INDEX=${part}")
  endforeach()
endfunction()

# tamrek_fehlersuche() makes the target "fehlersuche", which runs clang-tidy over the libraries' sources. A file's
# object stands for all that went into it: only what was compiled since is looked at again.
function(tamrek_fehlersuche)
  find_program(TAMREK_TIDY clang-tidy-19 REQUIRED)
  get_property(libraries GLOBAL PROPERTY tamrek_libraries)
  foreach(library IN LISTS libraries)
    get_target_property(source_dir ${library} SOURCE_DIR)
    get_target_property(objects ${library} BINARY_DIR)
    get_target_property(sources ${library} SOURCES)
    foreach(source IN LISTS sources)
      cmake_path(ABSOLUTE_PATH source BASE_DIRECTORY ${source_dir} NORMALIZE)
      cmake_path(IS_PREFIX source_dir ${source} ours)
      if(NOT ours)  # written by the build
        continue()
      endif()
      cmake_path(RELATIVE_PATH source BASE_DIRECTORY ${source_dir} OUTPUT_VARIABLE name)
      set(checked ${objects}/fehlersuche/${name}.geprueft)
      cmake_path(GET checked PARENT_PATH folder)
      file(MAKE_DIRECTORY ${folder})
      # It counts what it found in the system's headers on stderr.
      add_custom_command(OUTPUT ${checked}
        COMMAND ${TAMREK_TIDY} -quiet -p ${CMAKE_BINARY_DIR} ${source} 2>/dev/null
        COMMAND ${CMAKE_COMMAND} -E touch ${checked}
        DEPENDS ${objects}/CMakeFiles/${library}.dir/${name}.o ${PROJECT_SOURCE_DIR}/.clang-tidy
        COMMENT "Looking for faults in ${name}")
      list(APPEND all ${checked})
    endforeach()
  endforeach()
  add_custom_target(fehlersuche DEPENDS ${all})
endfunction()
