#pragma once

#include "augury-proxy/service_access.h"

#include <iosfwd>

namespace zxaugury {

// The whole of zentrix-augury, for the arguments of the application object; gives the exit code.
// Without a factory the desktop's keyring is used.
int runAugury(const zxaccount::Config &config, const SecretStoreFactory &makeSecrets,
              std::istream &in, std::ostream &out);

} // namespace zxaugury
