# What the programs read in product.h: names, where the maker's services are, and the keys by which
# these are known. A build is given its own addresses and keys with -D. The test preset points the
# services at loopback.

# Settings and data of the users lie in folders of these names.
set(ZX_MAKER Vornik)
set(ZX_EDITOR_NAME "Zentrix Editor")

# zx_address(NAME default meaning)
# An address that follows its default, which may name another one, until a build is given its own.
macro(zx_address name default meaning)
    set(${name} "" CACHE STRING "${meaning}; empty for the default")
    if(NOT ${name})
        set(${name} ${default})
    endif()
endmacro()

zx_address(ZX_MAKER_SITE https://vornik.example "The maker's web site")
zx_address(ZX_SIGN_IN_SERVICE https://auth.vornik.example "The OpenID Connect issuer")
zx_address(ZX_ACCOUNT_SITE ${ZX_MAKER_SITE} "Origin of the account service and its page")
zx_address(ZX_AUGURY_SITE ${ZX_MAKER_SITE} "Origin of the hosted Augury service")
zx_address(ZX_SHARING_SITE https://presetgarden.example "Origin of the sharing service")
zx_address(ZX_UPDATE_SITE ${ZX_MAKER_SITE} "Origin of the update feed")
zx_address(ZX_CATALOG_URL ${ZX_UPDATE_SITE}/zentrix/ccnrpn/latest/ccnrpn.db
    "The latest release of the parameter catalog"
)
zx_address(ZX_TELEMETRY_SITE ${ZX_MAKER_SITE} "Origin of the telemetry collector")

configure_file(${CMAKE_CURRENT_LIST_DIR}/product.h.in ${CMAKE_BINARY_DIR}/include/product.h)
include(product_keys)
