#pragma once

#include "Platform/Base/Text.h"

#include <optional>

namespace Ks {

/// A name and a password for the next sign-in, so that the user isn't asked. They are used once and then
/// forgotten. Must be used on the user-interface thread.
class AutologinData {
public:
    struct Login {
        IString username, password;
    };
    static AutologinData* get();

    void prefill(Login login) { login_ = std::move(login); }
    bool canAutologin() const { return login_.has_value(); }
    std::optional<Login> take() { return std::exchange(login_, std::nullopt); }

private:
    std::optional<Login> login_;
};

}  // namespace Ks
