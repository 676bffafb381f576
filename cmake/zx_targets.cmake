# zx_qt(target...)
# Code that uses Qt's widgets: links them and shares one precompiled header of them.
function(zx_qt)
    if(NOT TARGET zx_qt_headers)
        file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/qt_headers.cpp CONTENT "")
        add_library(zx_qt_headers OBJECT ${CMAKE_BINARY_DIR}/qt_headers.cpp)
        set_target_properties(zx_qt_headers PROPERTIES AUTOMOC OFF AUTORCC OFF)
        target_link_libraries(zx_qt_headers PRIVATE zx_flags Qt5::Widgets)
        target_precompile_headers(zx_qt_headers PRIVATE <QtWidgets>)
        set_target_properties(zx_qt_headers PROPERTIES CXX_COMPILER_LAUNCHER
            "${CMAKE_SOURCE_DIR}/tools/compile-header;${CMAKE_CXX_COMPILER_LAUNCHER}"
        )
    endif()
    foreach(target IN LISTS ARGN)
        target_link_libraries(${target} PUBLIC Qt5::Widgets)
        target_precompile_headers(${target} REUSE_FROM zx_qt_headers)
    endforeach()
endfunction()

# zx_link_whole(program...)
# Links every object of the libraries that a program uses. Of a symbol that is defined twice the
# linker would otherwise take the first it meets, without a word.
function(zx_link_whole)
    foreach(program IN LISTS ARGN)
        set(libraries "")
        get_target_property(waiting ${program} LINK_LIBRARIES)
        while(NOT waiting STREQUAL "")
            list(POP_FRONT waiting library)
            if(TARGET ${library} AND NOT library IN_LIST libraries)
                get_target_property(type ${library} TYPE)
                if(type STREQUAL STATIC_LIBRARY)
                    list(APPEND libraries ${library})
                    get_target_property(below ${library} LINK_LIBRARIES)
                    list(APPEND waiting ${below})
                endif()
            endif()
        endwhile()
        list(JOIN libraries , libraries)
        set_target_properties(${program} PROPERTIES LINK_LIBRARY_OVERRIDE WHOLE_ARCHIVE,${libraries})
    endforeach()
endfunction()

# zx_tests(library test...)
# Each test is tests/<test>.cpp with a Qt Test class in it. It runs headless, in a home
# of its own and away from the session bus: it never touches the settings or keyring of its user.
function(zx_tests library)
    if(NOT BUILD_TESTING)
        return()
    endif()
    # Qt would compile the build folder's path into each test, and the compiler cache could not serve
    # another folder. Tests run in the build folder instead, which is as good to find their data.
    set_property(TARGET Qt5::Test PROPERTY INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB)
    foreach(test IN LISTS ARGN)
        add_executable(${test} tests/${test}.cpp)
        set_target_properties(${test} PROPERTIES
            RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests
        )
        target_link_libraries(${test} PRIVATE ${library} Qt5::Test)
        target_include_directories(${test} PRIVATE ${CMAKE_SOURCE_DIR}) # for testing/
        zx_qt(${test})
        # A test includes its own moc file, so this one is empty: only the header would be compiled.
        set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/${test}_autogen/mocs_compilation.cpp
            PROPERTIES SKIP_PRECOMPILE_HEADERS ON
        )
        set(home ${CMAKE_BINARY_DIR}/tests/home/${test})
        file(MAKE_DIRECTORY ${home}/run)
        file(CHMOD ${home}/run PERMISSIONS OWNER_READ OWNER_WRITE OWNER_EXECUTE)
        set(environment
            QT_QPA_PLATFORM=offscreen
            HOME=${home} XDG_CONFIG_HOME=${home}/config XDG_DATA_HOME=${home}/data
            XDG_CACHE_HOME=${home}/cache XDG_RUNTIME_DIR=${home}/run
            DBUS_SESSION_BUS_ADDRESS=disabled:
            LSAN_OPTIONS=print_suppressions=0:suppressions=${CMAKE_SOURCE_DIR}/cmake/known_leaks.txt
            UBSAN_OPTIONS=print_stacktrace=1
        )
        add_test(NAME ${test} COMMAND ${ZX_TEST_LAUNCHER} $<TARGET_FILE:${test}>
            WORKING_DIRECTORY ${CMAKE_BINARY_DIR}
        )
        set_tests_properties(${test} PROPERTIES TIMEOUT 300 ENVIRONMENT "${environment}")
        zx_label_if_threaded(${test})
    endforeach()
endfunction()

# zx_run_alone(test...)
# A Zentrix has 8 ms to answer a search. Tests beside these would keep a simulated one from it.
function(zx_run_alone)
    if(BUILD_TESTING)
        set_tests_properties(${ARGN} PROPERTIES RUN_SERIAL ON)
    endif()
endfunction()

# zx_own_folder(test...)
# For a test that puts a certificate bundle beside itself: every program there trusts that alone.
function(zx_own_folder)
    if(NOT BUILD_TESTING)
        return()
    endif()
    foreach(test IN LISTS ARGN)
        set_target_properties(${test} PROPERTIES
            RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/tests/alone/${test}
        )
    endforeach()
endfunction()
