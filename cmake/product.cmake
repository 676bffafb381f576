# Where the maker's services are, and the keys by which they are known. A build is given its own
# with -D; the programs read them in product.h. The test preset points the services at loopback.

set(ZX_MAKER_SITE "https://vornik.example" CACHE STRING "The maker's web site")
set(ZX_SIGN_IN_SERVICE "https://auth.vornik.example" CACHE STRING "The OpenID Connect issuer")
set(ZX_ACCOUNT_SITE "${ZX_MAKER_SITE}" CACHE STRING "Origin of the account service and its page")
set(ZX_AUGURY_SITE "${ZX_MAKER_SITE}" CACHE STRING "Origin of the hosted Augury service")
set(ZX_SHARING_SITE "https://presetgarden.example" CACHE STRING "Origin of the sharing service")
set(ZX_UPDATE_SITE "${ZX_MAKER_SITE}" CACHE STRING "Origin of the update feed")
set(ZX_CATALOG_URL "${ZX_UPDATE_SITE}/zentrix/ccnrpn/latest/ccnrpn.db"
    CACHE STRING "The latest release of the parameter catalog"
)
set(ZX_TELEMETRY_SITE "${ZX_MAKER_SITE}" CACHE STRING "Origin of the telemetry collector")

configure_file(${CMAKE_CURRENT_LIST_DIR}/product.h.in ${CMAKE_BINARY_DIR}/include/product.h)
include(product_keys)
