/*
 * Manages passwords and sign-in sessions for the users of the local service. "accounts.json" holds
 * password hashes, hashed session tokens and remembered addresses; "session.json" holds the token
 * and the user's name for the next start. Creating an account, changing a password and signing in
 * end in `newToken`; `userOf` leads from a token back to its user, and `revoke` ends it. The files
 * are read anew each time, and every change reads, edits and writes under `mutex_`. Passwords are
 * hashed and the service is asked outside that lock.
 */
#include "Platform/Data/Session/Accounts.h"

#include "Platform/Base/Files.h"
#include "Platform/Base/Json.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OutputFile.h"
#include "Platform/Base/StringTable.h"
#include "Platform/Data/Service/LocalService.h"

#include <fcntl.h>
#include <unistd.h>

#include <QtCore/QCryptographicHash>
#include <QtCore/QRandomGenerator>
#include <QtNetwork/QPasswordDigestor>

namespace fs = std::filesystem;

namespace Ks {

namespace {

// Applies to new passwords only. Each entry stores its own count, so this can be changed without
// making existing passwords invalid.
constexpr int rounds = 210000;

fs::path folder() {
    const fs::path result = PathInfo::userDataDirectoryLocal() / "accounts";
    std::error_code ignored;
    // `create_directories` returns true only if it has created the folder, so the permissions are
    // set once and later changes to them are kept.
    if (fs::create_directories(result, ignored))
        fs::permissions(result, fs::perms::owner_all, ignored);
    return result;
}

fs::path accountsFile() {
    return folder() / "accounts.json";
}

fs::path sessionFile() {
    return folder() / "session.json";
}

/// Creates the file so that only its owner can ever read it.
Status writeProtected(const fs::path& file, const JSONNode& content) {
    // The new file takes over the permissions of the present one.
    FileUtil::makePrivate(file);
    return FileUtil::writeFile(file, [&](const fs::path& beside) -> Status {
        // The mode 0600 applies from the moment the file exists, so there is no time in which
        // others could open it. O_EXCL makes the call fail if something is there already.
        // `OutputFile` then opens the same file by its path, and truncating it keeps the mode.
        const int handle = ::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (handle < 0)
            return FileUtil::failure(file, errno);
        ::close(handle);
        OutputFile output(beside, O_TRUNC);
        output.write(content.stringify(true), 0);
        return output.finish() ? FileUtil::failure(file, output.error()) : Status();
    });
}

QByteArray randomBytes(int count) {
    QByteArray bytes(count, Qt::Uninitialized);
    for (char& byte : bytes)
        byte = char(QRandomGenerator::system()->bounded(256));
    return bytes;
}

/// Takes half a second, so that nobody can try many passwords. No caller may hold a lock meanwhile, since
/// painting the window or another thread may need it. Returns no value if the user has cancelled.
std::optional<HString> hashPassword(const IString& password, const HString& salt, int count) {
    QByteArray key;
    const bool isWanted = LongWork::run(
        StringTable::getLocalizedString("KsData", "CheckingPassword", "Checking the password"),
        [&](Progress&) {
            // The same character can be typed as one code point or as a letter with a combining
            // accent. Normalization makes both give the same key, so changing it would shut out
            // users whose passwords contain such characters. The 64 bytes of the key become 128
            // hexadecimal digits.
            key = QPasswordDigestor::deriveKeyPbkdf2(
                QCryptographicHash::Sha512,
                QString::fromStdWString(password).normalized(QString::NormalizationForm_KC).toUtf8(),
                QByteArray::fromHex(salt.c_str()), count, 64);
        });
    return isWanted ? std::optional(key.toHex().toStdString()) : std::nullopt;
}

// Unlike a password, a token consists of 32 random bytes, so one fast hash without salt is enough.
// "accounts.json" holds only this hash, from which the token can't be recovered.
HString hashToken(const HString& token) {
    return QCryptographicHash::hash(QByteArray::fromStdString(token), QCryptographicHash::Sha256)
        .toHex()
        .toStdString();
}

// The 32 bytes give 43 characters, which need no escaping in addresses. The log is told to hide
// the token before anybody receives it.
HString makeToken() {
    const auto form = QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals;
    const HString token = randomBytes(32).toBase64(form).toStdString();
    AppLogMgr::get()->hide(token);
    return token;
}

/// Compares in constant time, so that the time tells nothing about the secret.
bool sameSecret(const HString& a, const HString& b) {
    unsigned char difference = a.size() == b.size() ? 0 : 1;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        difference |= static_cast<unsigned char>(a[i] ^ b[i]);
    // Two empty texts don't count as equal, so a missing secret matches nothing.
    return difference == 0 && !a.empty();
}

Status refuse(const char* key, const char* text, const char* code) {
    return StatusCode::makeError(StringTable::getLocalizedString("KsData", key, text), code);
}

Status checkPassword(const IString& password) {
    // A password of 7 characters is refused and one of 8 accepted. Spaces count, since nothing is
    // trimmed.
    constexpr std::size_t shortest = 8;
    return password.size() < shortest
               ? refuse("AccountPasswordShort", "Choose a password with at least 8 characters.", "PASSWORD")
               : Status();
}

/// Whether the service has this user. Its data may have been lost or replaced by a backup.
bool isKnown(const HString& userId) {
    return !userId.empty() && LocalService::get()->user(userId);
}

/// Stores the name and the address of an account. Renames the first team too, since it was named after the
/// user's name in the operating system before he had entered one.
Status storeName(const Store::User& user) {
    auto* service = LocalService::get();
    // Has to be read before `saveUser` replaces it. If the stored first name was "anna" and "Anna"
    // has been entered, the hub "anna's Team" becomes "Anna's Team". Hubs of other owners or with
    // a name of their own stay as they are.
    const HString guessedName = service->user(user.id).value_or(user).firstName;
    if (Status status = service->saveUser(user); status.isError())
        return status;
    const LocalServiceActor actor(user.id);
    for (Store::Hub hub : service->hubs()) {
        if (hub.ownerId != user.id || hub.name != guessedName + "'s Team")
            continue;
        hub.name = user.firstName + "'s Team";
        // The account is created even if this fails, and the user can rename the team.
        (void)service->saveHub(hub);
    }
    return {};
}

}  // namespace

Accounts* Accounts::get() {
    static auto* instance = new Accounts;
    return instance;
}

bool Accounts::any() const {
    JSONNode accounts;
    {
        std::lock_guard lock(mutex_);
        accounts = readJSONFile(accountsFile());
    }
    // The lock is released by now, since `isKnown` asks the service. Passwords of users whom the
    // service no longer has don't count.
    return std::ranges::any_of(accounts["passwords"].children(),
                               [](const JSONRef& entry) { return isKnown(entry.name()); });
}

// Relies on the two files alone, so it works even if the service has lost its data. The id comes
// from the only password entry and the names from the last session. With several passwords it
// would be unclear whose names these are. `lastUser` must contain "@", because `keepToken` stores
// a name there if there is no address.
std::optional<Store::User> Accounts::owner() const {
    std::lock_guard lock(mutex_);
    const JSONNode accounts = readJSONFile(accountsFile()), session = readJSONFile(sessionFile());
    const auto passwords = accounts["passwords"].children();
    const HString email = session["lastUser"].asHString();
    if (passwords.size() != 1 || email.find('@') == HString::npos)
        return {};
    return Store::User{passwords.front().name(), session["firstName"].asHString(),
                       session["lastName"].asHString(), email};
}

std::optional<Store::User> Accounts::projectOwner() const {
    // An address that ends with `guessedDomain` doesn't count as one that the user has given, so
    // there is no owner yet.
    const auto user = LocalService::get()->user(LocalService::get()->localUserId());
    return user && !user->email.ends_with(guessedDomain) ? user : std::nullopt;
}

void Accounts::rememberOwner() {
    const auto owner = projectOwner();
    std::lock_guard lock(mutex_);
    const JSONNode accounts = readJSONFile(accountsFile());
    // Nothing is written if the address is already stored, so this can be called often.
    if (!owner || accounts["addresses"][owner->id].asHString() == owner->email)
        return;
    accounts["addresses"][owner->id] = owner->email;
    if (const Status status = writeProtected(accountsFile(), accounts); status.isError())
        appLog(LogType::warning, status.toString());
}

IString Accounts::addressOfOther(const HString& userId) const {
    const auto owner = projectOwner();
    std::lock_guard lock(mutex_);
    const IString address = readJSONFile(accountsFile())["addresses"][userId].asIString();
    // Without an owner, or if the stored address is the owner's in other capitals, the result is
    // empty.
    return owner && !Strings::equalIgnoringCase(address, ToIString(owner->email)) ? address : IString();
}

Status Accounts::restoreOwner() const {
    const auto known = projectOwner() ? std::nullopt : owner();
    // Acts only if the service has no owner of its own and the remembered person has the id of the
    // present local user. Otherwise there is nothing to restore, and that is no error.
    return known && !known->firstName.empty() && known->id == LocalService::get()->localUserId()
               ? storeName(*known)
               : Status();
}

Status Accounts::create(const IString& firstName, const IString& lastName, const IString& email,
                        const IString& password, HString& token) {
    auto* service = LocalService::get();
    if (Strings::trimmed(firstName).empty())
        return refuse("AccountNameMissing", "Enter your name.", "NAME");
    if (email.find(L'@') == IString::npos)
        return refuse("AccountEmailMissing", "Enter your e-mail address.", "EMAIL");
    if (Status status = checkPassword(password); status.isError())
        return status;
    // The account takes over the id of the local user, so it belongs to the data that this user
    // already has.
    auto user =
        service->user(service->localUserId()).value_or(Store::User{service->localUserId(), {}, {}, {}});
    // The lock ends with this `if` statement. `projectOwner` and the slow hashing further down run
    // without it, and `setPassword` can take it again.
    if (std::lock_guard lock(mutex_); readJSONFile(accountsFile())["passwords"].exists(user.id))
        return refuse("AccountExists", "This account has a password already. Sign in with it.", "EXISTS");
    // With the same address, he only repeats what has failed before.
    if (const auto owner = projectOwner();
        owner && !Strings::equalIgnoringCase(Strings::trimmed(email), ToIString(owner->email)))
        return refuse("ProjectsOfOthers",
                      "The projects on this computer belong to somebody else. Start again to sign in as that "
                      "person.",
                      "EXISTS");
    // The name is stored first. If only the password were stored, the user could not sign in with his name.
    user.firstName = ToHString(Strings::trimmed(firstName));
    user.lastName = ToHString(Strings::trimmed(lastName));
    user.email = ToHString(Strings::trimmed(email));
    if (Status status = storeName(user); status.isError())
        return status;
    return setPassword(user.id, password, token);
}

Status Accounts::replacePassword(const IString& password, HString& token) {
    if (Status status = checkPassword(password); status.isError())
        return status;
    return setPassword(LocalService::get()->localUserId(), password, token);
}

Status Accounts::setPassword(const HString& userId, const IString& password, HString& token) {
    // Each password gets a new salt, so equal passwords have different hashes. The hash is ready
    // before the lock is taken, and cancelling leaves the file untouched.
    const HString salt = randomBytes(16).toHex().toStdString();
    const auto hash = hashPassword(password, salt, rounds);
    if (!hash)
        return LongWork::cancelled();
    {
        std::lock_guard lock(mutex_);
        const JSONNode accounts = readJSONFile(accountsFile());
        const JSONRef entry = accounts["passwords"][userId];
        entry["salt"] = salt;
        entry["rounds"] = rounds;
        entry["hash"] = *hash;
        // A new password ends the user's stored sessions. Both changes are written at once, so the
        // old sessions can't outlast the old password in the file.
        for (const JSONRef& session : accounts["sessions"].children()) {
            if (session.asHString() == userId)
                accounts["sessions"].remove(session.name());
        }
        if (Status status = writeProtected(accountsFile(), accounts); status.isError())
            return status;
    }
    // `newToken` takes the lock itself and must stay outside the block above. It also comes after
    // the removal, which would otherwise delete the new session.
    token = newToken(userId);
    return {};
}

Status Accounts::signIn(const IString& name, const IString& password, HString& token) {
    const IString wanted = Strings::trimmed(name);
    JSONNode accounts;
    {
        std::lock_guard lock(mutex_);
        accounts = readJSONFile(accountsFile());
    }
    // The password is hashed for an unknown name too, so that this takes as long as a wrong password.
    HString userId, salt = "00", hash;
    // These values stay if no user with a password matches. The hash is then empty, `sameSecret`
    // refuses it, and the message is the same as for a wrong password.
    int count = rounds;
    for (const Store::User& user : LocalService::get()->users()) {
        if (!Strings::equalIgnoringCase(wanted, ToIString(user.email)) &&
            !Strings::equalIgnoringCase(wanted, ToIString(user.name())))
            continue;
        const JSONRef entry = accounts["passwords"][user.id];
        if (!entry.isObject())
            continue;
        userId = user.id;
        salt = entry["salt"].asHString();
        hash = entry["hash"].asHString();
        // The count with which the entry was made has to be used, or the right password would give
        // another hash.
        count = entry["rounds"].asInt(rounds);
    }
    const auto given = hashPassword(password, salt, count);
    if (!given)
        return LongWork::cancelled();
    if (!sameSecret(*given, hash))
        return refuse("WrongPassword", "The name or the password is wrong. Try again.", "WRONG_PASSWORD");
    token = newToken(userId);
    return {};
}

// This token is kept in memory only, so it ends with the program and never reaches the disk.
HString Accounts::signInLocally() {
    const HString token = makeToken();
    const HString user = LocalService::get()->localUserId();
    std::lock_guard lock(mutex_);
    passing_[token] = user;
    return token;
}

// The caller gets a working token in either case. If the file can't be written, the session lives
// in `passing_` instead, where `userOf` and `revoke` look first.
HString Accounts::newToken(const HString& userId) {
    const HString token = makeToken();
    std::lock_guard lock(mutex_);
    const JSONNode accounts = readJSONFile(accountsFile());
    accounts["sessions"][hashToken(token)] = userId;
    if (const Status status = writeProtected(accountsFile(), accounts); status.isError()) {
        appLog(LogType::warning, L"The session will end with the program: " + status.toString());
        passing_[token] = userId;
    }
    return token;
}

HString Accounts::userOf(const HString& token) const {
    if (token.empty())
        return {};
    HString user;
    {
        std::lock_guard lock(mutex_);
        if (const auto found = passing_.find(token); found != passing_.end())
            return found->second;
        user = readJSONFile(accountsFile())["sessions"][hashToken(token)].asHString();
    }
    // Asked after the lock is released. A stored session whose user has disappeared from the
    // service counts as signed out.
    return isKnown(user) ? user : HString();
}

// A token in `passing_` has no entry in the file, so the work ends there. An unknown token changes
// nothing and causes no write.
void Accounts::revoke(const HString& token) {
    std::lock_guard lock(mutex_);
    if (passing_.erase(token) > 0)
        return;
    const JSONNode accounts = readJSONFile(accountsFile());
    if (accounts["sessions"].remove(hashToken(token)))
        writeProtected(accountsFile(), accounts);
}

HString Accounts::keptToken() const {
    std::lock_guard lock(mutex_);
    const HString token = readJSONFile(sessionFile())["token"].asHString();
    // The token may come from an earlier run, so the log of this one hasn't been told about it
    // yet.
    if (!token.empty())
        AppLogMgr::get()->hide(token);
    return token;
}

Status Accounts::keepToken(const HString& token) {
    // `userOf` takes the lock itself, so it must be called before the next line.
    const auto user = LocalService::get()->user(userOf(token));
    std::lock_guard lock(mutex_);
    const JSONNode session = readJSONFile(sessionFile());
    session["token"] = token;
    // If the token leads to no user, as an empty one does after signing out, the name and address
    // of the last user stay in the file. `lastUser` and `owner` still need them.
    if (user) {
        session["lastUser"] = user->email.empty() ? user->name() : user->email;
        session["firstName"] = user->firstName;
        session["lastName"] = user->lastName;
    }
    const Status status = writeProtected(sessionFile(), session);
    // After signing out, the next start must not continue the session, even if the disk is full.
    std::error_code ignored;
    // If the empty token couldn't be written, deleting the file ends the session just as well and
    // counts as success. The price is that the last user is forgotten too. For any other token the
    // error is returned.
    return token.empty() && status.isError() && fs::remove(sessionFile(), ignored) ? Status() : status;
}

IString Accounts::lastUser() const {
    std::lock_guard lock(mutex_);
    return readJSONFile(sessionFile())["lastUser"].asIString();
}

}  // namespace Ks
