#pragma once

#include "Platform/Base/Status.h"
#include "Platform/Data/Service/Records.h"

#include <map>
#include <mutex>
#include <optional>

namespace Ks {

/// The people who can sign in on this machine. Passwords are stored as salted slow hashes, and sessions only
/// as hashes of their tokens. The token for the next start is in a file that only its owner can read.
class Accounts {
public:
    static Accounts* get();
    /// Before the user has made an account, his address is only guessed, and ends like this.
    static constexpr const char* guessedDomain = "@varn.local";

    /// Whether there is an account with a password. If not, the sign-in page creates one first.
    bool any() const;
    /// The user if there is only one account, even if the service's data were lost.
    std::optional<Store::User> owner() const;
    /// The person who has made the account to which the projects belong. He may have no password here, since
    /// the projects came with a backup from another computer.
    std::optional<Store::User> projectOwner() const;
    /// Called at sign-in. Remembers the address of the `projectOwner`, for `addressOfOther`.
    void rememberOwner();
    /// The address of this former account, which the service doesn't know any more. Empty if it is that of
    /// the `projectOwner`, or one of them is unknown.
    IString addressOfOther(const HString& userId) const;
    /// Called when the service's data are opened. If they are a backup from before the user made his account,
    /// they have only a guessed name for him. This gives him back the name and the address of his account,
    /// with which he signs in.
    Status restoreOwner() const;
    /// Gives `LocalService::localUserId` a name and a password. Refused if that is somebody else's account.
    Status create(const IString& firstName, const IString& lastName, const IString& email,
                  const IString& password, HString& token);
    /// Sets a new password for `LocalService::localUserId`, who has forgotten the old one. He needs no proof,
    /// since anybody who can write to the data folder could also delete the account. All his other sessions
    /// end.
    Status replacePassword(const IString& password, HString& token);
    /// `name` is an e-mail address or a full name. Takes half a second, so that nobody can try many
    /// passwords.
    Status signIn(const IString& name, const IString& password, HString& token);
    /// For automated runs: starts a session of `LocalService::localUserId`, without his password, that ends
    /// with the program. Returns its token.
    HString signInLocally();
    /// Starts a session of this user and returns its token.
    HString newToken(const HString& userId);

    /// The id of a session's user; empty for an unknown token.
    HString userOf(const HString& token) const;
    void revoke(const HString& token);

    /// The session that the next start of the program continues.
    HString keptToken() const;
    Status keepToken(const HString& token);
    /// The e-mail address of the last user, or his name if there is no address. The sign-in page suggests
    /// it.
    IString lastUser() const;

private:
    Accounts() = default;
    Status setPassword(const HString& userId, const IString& password, HString& token);

    mutable std::mutex mutex_;
    /// The ids of the users of sessions that end with the program, by their tokens.
    std::map<HString, HString> passing_;
};

}  // namespace Ks
