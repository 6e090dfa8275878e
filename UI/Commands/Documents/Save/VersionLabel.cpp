/*
 * Settles the description and milestone name for the versions that a save makes, then writes them
 * onto the documents and into the running command's arguments. VersionLabel carries the result:
 * choose fills it from the caller's options or a dialog, and apply reads it, so choose has to run
 * first. A milestone can come from the dialog's answer for a design or from arguments that the
 * command already carries. The texts stay on the open documents until the destructor of
 * ChoicesOfOneSave clears them.
 */
#include "UI/Commands/Documents/Save/VersionLabel.h"

#include "Platform/Base/Paths.h"
#include "Platform/Base/Product.h"
#include "Platform/Data/Cloud/Browser.h"
#include "Platform/Data/Cloud/CloudFileStore.h"
#include "Platform/Data/Cloud/Milestones.h"
#include "Platform/Data/Documents/DocumentMgr.h"
#include "Platform/Data/Documents/DocumentQueries.h"
#include "Platform/Data/Session/Presence.h"
#include "UI/Client/Dialogs/LabelDescriptionDialog.h"
#include "UI/Commands/Documents/Save/CyclonNewItem.h"
#include "UI/Commands/Documents/Save/SaveChecks.h"
#include "UI/Commands/Support/Localized.h"

#include <QtCore/QDateTime>

namespace Ku::Commands::Utils {

using SaveKind = DocumentUtils::SaveKind;
using SaveOptions = DocumentUtils::SaveOptions;

Ks::IString defaultDescriptionText() {
    return localizedString("UserSavedDescription", "User Saved");
}

namespace {

/// Returns the name by which the user knows the earlier version that is open: its number, its milestone or
/// the time when it was saved.
Ks::IString nameOfVersion(const Ks::Document* document) {
    const Ks::HString url = Ks::ToHString(document->url());
    // With rebranding off, the number in the url is enough: version 3 gives "v3", without a lookup
    // in the browser.
    if (!Ks::Utility::isVersionRebrandingEnabled())
        return L"v" + std::to_wstring(Ks::LinkUtility::versionNumFromVersionURI(url));
    const auto file = Ks::CloudBrowser::Browser::get()->getFileById(Ks::ToHString(document->lineageUrl()));
    const auto version = file ? file->versions().find(url) : nullptr;
    // If the file or the version isn't found, the name is empty and the caller's sentence simply
    // ends without one.
    if (!version)
        return {};
    if (!version->milestone().empty())
        return Ks::ToIString(version->milestone());
    // The description is stored, and people in other time zones read it.
    const auto time = QDateTime::fromMSecsSinceEpoch(version->creationTime());
    return Ks::timeText(time) + L" " + time.timeZoneAbbreviation().toStdWString();
}

// Conversion is tested first, so a save that converts and also makes an earlier version the latest
// is described as a conversion. The url must not be blank, since nameOfVersion finds the version
// by it.
Ks::IString usualDescription(const Ks::Document* document, SaveKind kind, ConfigurationState state) {
    if (state == ConfigurationState::convert)
        return localizedString("UserSavedDescriptionSaveAsCD", "Create Configured Design");
    if (kind == SaveKind::asLatest && !Ks::Strings::trimmed(document->url()).empty())
        return localizedString("UserSavedDescriptionSaveAsLatest_Time", "Saved as latest from %1%",
                               nameOfVersion(document));
    return defaultDescriptionText();
}

/// Adds an argument for analytics: whether all, some or none of the designs that belong together can be
/// saved.
void noteSavableDocuments(CommandContext* context, bool someSavable, bool someUnsavable) {
    // The absence of unsavable designs decides first, so two false flags give "All". Both true
    // give "Partial", and only someUnsavable true gives "None".
    if (context)
        context->addArgument(CyclonNewItemCmdDef::savableDocs(), !someUnsavable ? L"All"
                                                                 : someSavable  ? L"Partial"
                                                                                : L"None");
}

/// Whether the arguments that `namedAmong` has made name the design. Without them, they mean every design.
bool isNamed(const Ks::Document& document, const CommandContext& context) {
    // Turns false at the first usable lineage that belongs to another design. With extUrn = A and
    // extUrn2 = B, A and B are named and C is not; with neither argument, all three are.
    bool isForAll = true;
    for (const auto& [name, value] : context.argumentMap()) {
        const auto* const lineage = std::get_if<Ks::IString>(&value);
        if (!lineage || lineage->empty() || !name->name().starts_with("extUrn"))
            continue;
        if (*lineage == document.lineageUrl())
            return true;
        isForAll = false;
    }
    return isForAll;
}

/// Sets the milestone from the command's arguments, unless they name other designs. If
/// "createVersionAction" in the design's record is its lineage, a notice confirms the milestone after the
/// upload.
void takeMilestoneFromArguments(CommandContext* context, Ks::Document* document) {
    // These exits leave the document's milestone as it is, whereas the next one clears it for a
    // design that the arguments leave out.
    if (!Ks::CloudBrowser::MilestoneCloudUtil::enabled() || !context ||
        context->argumentAsString(CyclonNewItemCmdDef::isMilestoneChecked()) != L"true")
        return;
    if (!isNamed(*document, *context))
        return document->milestone({});
    document->milestone(context->argumentAsString(CyclonNewItemCmdDef::milestoneName()));
    auto* const store = Ks::CloudService::CloudFileStore::get();
    store->change(Ks::toPath(document->path()), [&](Ks::CloudService::CloudFile& file) {
        const Ks::IString action = context->argumentAsString(argumentName("createVersionAction"));
        file.openArguments["createVersionAction"] = action.empty() ? document->lineageUrl() : action;
    });
}

}  // namespace

std::vector<std::pair<const Ks::UniqueString*, Ks::IString>> namedAmong(
    const std::vector<Ks::Document*>& saved) {
    std::vector<std::pair<const Ks::UniqueString*, Ks::IString>> named;
    for (const Ks::Document* const each : saved) {
        if (each->milestone().empty())
            continue;
        // The first name has no number, and the second gets 1 + 1 = 2. If the second and third of
        // three designs have milestones, they become extUrn and extUrn2.
        const Ks::HString number = named.empty() ? "" : std::to_string(named.size() + 1);
        named.emplace_back(Ks::UniqueString::find("extUrn" + number), each->lineageUrl());
    }
    // isNamed takes missing arguments to mean every design, so a full list can be dropped. The
    // result is also empty when no design has a milestone; apply keeps the two cases apart by
    // testing isMilestone first.
    if (named.size() == saved.size())
        named.clear();
    return named;
}

/// Asks for the description and the milestone. Returns false when the user cancels.
bool VersionLabel::ask(Ks::Document* document, const SaveOptions& options, ConfigurationState state,
                       const Ks::IString& usual) {
    // The save may convert the design to a configured one, which can't have a milestone.
    const bool asksForMilestone =
        state != ConfigurationState::convert || !Ks::Utility::isConfigVersionsOnDemandEnabled();
    // The second dialog doesn't ask for a milestone, so isMilestone stays false on a fresh label
    // and apply adds no milestone arguments.
    return asksForMilestone
               ? LabelDescriptionDialog::getDescriptionAndMilestoneForLabel(
                     document, description, milestoneName, isMilestone, isDefaultName, milestoneDocuments,
                     usual, options.customMessage, options.kind == SaveKind::asLatest)
               : LabelDescriptionDialog::getDescriptionForLabel(description, usual, options.customMessage);
}

// Refuses a milestone name only for a design that isn't in the standard state, and only while
// configured versions are made on demand. Otherwise status stays untouched.
bool checkNameOfVersion(const Ks::Document& document, ConfigurationState state, Ks::Status& status) {
    if (document.milestone().empty() || state == ConfigurationState::standard ||
        !Ks::Utility::isConfigVersionsOnDemandEnabled())
        return true;
    status.addError(
        localizedString("ConfiguredDesignGetsNoName",
                        "%1% is a configured design, whose versions have no names. Save it without the name.",
                        document.displayName()));
    return false;
}

bool VersionLabel::choose(Ks::Document* document, const SaveOptions& options, ConfigurationState state,
                          Ks::Status& status) {
    const bool asLatest = options.kind == SaveKind::asLatest;
    const Ks::IString usual = usualDescription(document, options.kind, state);
    // The default marker is replaced by the usual text, other text is taken as it is, and an empty
    // text leads to the dialog. A caller that passes a text therefore skips both the question and
    // the permission check after it.
    description = options.description == DocumentUtils::defaultDescription ? usual : options.description;
    if (description.empty()) {
        Ks::Utility::UnsavableDocuments unsavable;
        const auto savable = Ks::Utility::getSavableDocuments(document, unsavable, asLatest);
        noteSavableDocuments(options.context, !savable.empty(), !unsavable.empty());
        if (!ask(document, options, state, usual))
            return false;
        // While the user was writing the description, somebody may have taken away his permission to save, or
        // deleted the folder.
        Ks::Presence::refreshPermissions();
        if (document->isCloud() && !checkSavable(document, status))
            return false;
    }
    if (description.empty())
        description =
            isOffline() ? localizedString("UserSavedDescriptionOffline", "Updated From Offline Mode") : usual;
    // Only the design itself is converted, or is an earlier version that becomes the latest.
    componentDescription = description == usual ? defaultDescriptionText() : description;
    return true;
}

void VersionLabel::apply(Ks::Document* document, const std::vector<Ks::Document*>& saved,
                         CommandContext* context) const {
    for (Ks::Document* const each : saved) {
        each->description(componentDescription);
        if (!Ks::takesMilestone(*each)) {
            each->milestone({});
            continue;
        }
        // A design in the map has a clear yes or no. One that is missing keeps its milestone
        // unless the arguments change it.
        const auto answer = milestoneDocuments.find(each->lineageId());
        const bool wasAsked = answer != milestoneDocuments.end();
        if (wasAsked)
            each->milestone(answer->second ? milestoneName : L"");
        // Has to run before the milestone arguments are added below. Otherwise isMilestoneChecked
        // would already be "true" here, and a design that the user answered no for could take the
        // name after all.
        if (!wasAsked || !answer->second)
            takeMilestoneFromArguments(context, each);
    }
    const Ks::IString ofItem =
        context ? context->argumentAsString(CyclonNewItemCmdDef::description()) : Ks::IString();
    // Replaces the component text that the loop may have given this design. A description in the
    // arguments wins here, but labelArgument below still records the label's own.
    document->description(ofItem.empty() ? description : ofItem);
    if (!context)
        return;
    context->addArgument(CyclonNewItemCmdDef::labelArgument(), description);
    if (!isMilestone)
        return;
    context->addArgument(CyclonNewItemCmdDef::isMilestoneChecked(), L"true");
    context->addArgument(CyclonNewItemCmdDef::isMilestoneDefaultNameUsed(),
                         isDefaultName ? L"true" : L"false");
    context->addArgument(CyclonNewItemCmdDef::milestoneName(), milestoneName);
    for (const auto& [name, lineage] : namedAmong(saved))
        context->addArgument(name, lineage);
}

// Fills the arguments that takeMilestoneFromArguments reads: extUrn limits the milestone to one
// design, and createVersionAction goes into that design's record.
void DocumentUtils::addMilestoneVersionArguments(CommandContext& context, const Ks::IString& milestoneName,
                                                 const Ks::IString& lineageUrn,
                                                 const Ks::IString& versionedLineageUrn) {
    context.addArgument(CyclonNewItemCmdDef::milestoneName(), milestoneName);
    context.addArgument(CyclonNewItemCmdDef::isMilestoneChecked(), L"true");
    context.addArgument(argumentName("extUrn"), lineageUrn);
    context.addArgument(argumentName("createVersionAction"), versionedLineageUrn);
}

ChoicesOfOneSave::~ChoicesOfOneSave() {
    // While depth_ is still above zero, an enclosing save needs the texts. The last one clears
    // them on each open document, saved or not, so that the next save doesn't inherit them.
    if (--depth_ > 0)
        return;
    for (Ks::Document* const document : Ks::DocumentMgr::get()->openDocuments()) {
        document->description({});
        document->milestone({});
        document->newRootPartNumber({});
    }
}

}  // namespace Ku::Commands::Utils
