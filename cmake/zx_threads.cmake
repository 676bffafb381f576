# The tests that the preset "threads" builds and runs: the target threaded_tests, the label threads.

add_custom_target(threaded_tests)
if(ZX_SANITIZERS STREQUAL thread)
    set(ZX_TEST_LAUNCHER ${CMAKE_SOURCE_DIR}/testing/threads/run-test)
endif()

# zx_label_if_threaded(test)
# Counts a test among them if its folder has threads of its own. In base, only background tasks do.
function(zx_label_if_threaded test)
    set(threaded account account-ui augury-proxy automation device mcp-server services sharing)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
    if(folder IN_LIST threaded OR test STREQUAL async_task_manager_test)
        add_dependencies(threaded_tests ${test})
        set_tests_properties(${test} PROPERTIES LABELS threads)
    endif()
endfunction()
