#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <map>
#include <mutex>
#include <optional>

namespace Ks {

/// The people who can sign in on this machine. Passwords are kept as salted slow hashes, sessions as tokens
/// of which only a hash is stored; the one token that starts the next session lies in a file that only its
/// owner can read.
class Accounts {
public:
    static Accounts* get();

    /// Whether there is an account with a password. Without one, the sign-in page makes it first.
    bool any() const;
    /// The one who has the only account, also when the service's data is lost.
    std::optional<Store::User> owner() const;
    /// Gives the person at this machine a name and a password.
    Status create(const IString& firstName, const IString& lastName, const IString& email,
                  const IString& password, HString& token);
    /// For the person at this machine, who has forgotten the former one. That needs no proof: whoever can use
    /// the data folder could delete the account as well. All other sessions end.
    Status replacePassword(const IString& password, HString& token);
    /// By e-mail address or full name. Takes a moment, on purpose.
    Status signIn(const IString& name, const IString& password, HString& token);
    /// For automated runs: a session of the person at this machine that ends with the program.
    HString signInLocally();
    /// Another session of the same user.
    HString newToken(const HString& userId);

    /// Whose session a token is; empty for an unknown one.
    HString userOf(const HString& token) const;
    void revoke(const HString& token);

    /// The session that the next start of the program takes up.
    HString keptToken() const;
    Status keepToken(const HString& token);
    /// Who was signed in last, to fill the page in.
    IString lastUser() const;

private:
    Accounts() = default;
    Status setPassword(const HString& userId, const IString& password, HString& token);

    mutable std::mutex mutex_;
    /// Sessions that are never written down, by their tokens.
    std::map<HString, HString> passing_;
};

}  // namespace Ks
