# The public keys of the update feed and of the telemetry collector, as tools/make-key-pair writes
# them, and the feed that is built in, as tools/sign-feed signs it. The editor reads them in
# product_keys.h: apart from product.h, so that other keys compile one file anew.

set(ZX_FEED_KEY "\
MIIBCgKCAQEAiqQbGWx27nX8spYMop4F9D/vcOoUgmRVYBYbVr9rMKsycxobF0aJErpVVjttleA/Q9XoWmD6Guwtp0oh\
HsbKPYkAU2O5n6A73vjhlgNwA2Hdl4VxrVpX/qgi26j6M8gXUgaXte6jT+kqBj/nGjXrOnPsaPIr8gyJFCEpg5vp0jwp\
BShVMeeyacwARLyXqFA7RQSzS+Ly7rc7SgAOlpABqKL+0egcNBT5Zd5Ou9zhJPFKjakEHsRsHw3f6h6r5qfJ/LZvYUpl\
60d+RRelstxSWel405cksTBZQJdoiCAXbZk97IF6thEPWL/WMFuG9jjv1piuwd3ZIc/VdA4/rh2ESQIDAQAB" CACHE STRING "Checks the update feed")
set(ZX_TELEMETRY_KEY "\
MIIBCgKCAQEAyyweFaTH4+UV0CiuG2q4H4Ftxrlj7l3jfKRpK5vp6LKRgp2WO7GW6TuQ+79rSpVBmh9g9XWgAbo4v+Tm\
RCVCYSC4wG89ERKdHRH+NCFoEPXfLP8B+W7tKmdmJPW0PdHsdSJEoavkg7mN8sTBCsGyxfWQfJjYNBDBa5HCQkYt41hM\
osYLcAb35rF8YCQZWa9j1ukk6V29X7SA7iFKvm8oLjcNytx8OucQnCLHWTPHsAl1zSHmhi6xuQPltcZG+LWTiRCsvPyG\
CUr0B4YUPDynUYovK133KaHkfOHtHpFWmhV2gJ7uiNIkznMtG1ybGPlU9bvaSHCMEl3tUTWy1dBL8wIDAQAB" CACHE STRING "Encrypts usage events")
set(ZX_BUILT_IN_FEED ${CMAKE_SOURCE_DIR}/src/services/built-in-feed.json
    CACHE FILEPATH "The feed that serves until one is downloaded; ZX_FEED_KEY must fit it"
)
option(ZX_OWN_KEYS "Make key pairs in keys/ of the build folder, and use these instead" OFF)

block()
    set(feed_key ${ZX_FEED_KEY})
    set(telemetry_key ${ZX_TELEMETRY_KEY})
    set(feed ${ZX_BUILT_IN_FEED})
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${feed})

    # For tests that play feed host and collector to the real editor.
    if(ZX_OWN_KEYS)
        set(keys ${CMAKE_BINARY_DIR}/keys)
        file(MAKE_DIRECTORY ${keys})
        foreach(name feed telemetry)
            if(NOT EXISTS ${keys}/${name}.pem)
                execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/make-key-pair ${keys}/${name}.pem
                    COMMAND_ERROR_IS_FATAL ANY
                )
            endif()
            file(READ ${keys}/${name}.public ${name}_key)
        endforeach()
        set(feed ${keys}/built-in-feed.json)
        if(${ZX_BUILT_IN_FEED} IS_NEWER_THAN ${feed} OR ${keys}/feed.pem IS_NEWER_THAN ${feed})
            execute_process(
                COMMAND ${CMAKE_SOURCE_DIR}/tools/sign-feed ${keys}/feed.pem ${ZX_BUILT_IN_FEED}
                OUTPUT_FILE ${feed} COMMAND_ERROR_IS_FATAL ANY
            )
        endif()
    else()
        execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/check-feed ${feed_key} ${feed}
            RESULT_VARIABLE misfit OUTPUT_QUIET ERROR_QUIET
        )
        if(misfit)
            message(FATAL_ERROR "ZX_FEED_KEY does not fit the built-in feed, ${feed}. "
                "Sign the feed with your key (tools/sign-feed) and name it in ZX_BUILT_IN_FEED."
            )
        endif()
    endif()

    file(READ ${feed} feed_text)
    configure_file(${CMAKE_CURRENT_LIST_DIR}/product_keys.h.in
        ${CMAKE_BINARY_DIR}/include/product_keys.h @ONLY
    )
endblock()
