#pragma once

#include "Platform/Base/Test/Validation.h"

namespace Ku {

class SingleTabBrowser;

/// Records the HTML of a page and searches for a text or a regular expression in it. It needs no baseline.
class KTestHtmlContentValidator : public Ks::Test::TestValidator {
public:
    /// Returns null while the page has no browser.
    using BrowserProvider = std::function<SingleTabBrowser*()>;

    /// Returns the definition for one page. The caller has to store it in a static object.
    static Ks::Test::Validation::ValidationDef createValidator(Ks::HString name, Ks::HString group,
                                                               Ks::HString description,
                                                               BrowserProvider provider);

private:
    KTestHtmlContentValidator(const Ks::TextCommandParameters& parameters, BrowserProvider provider);

    bool baselineFileMustExist() const override { return false; }
    void onGenerateResult(const Ks::Test::TestContext&, const std::filesystem::path& result,
                          Ks::Status& status) override;
    void onCompare(const Ks::Test::TestContext&, const std::filesystem::path& result,
                   const std::filesystem::path&, Ks::Status& status) override;

    Ks::IString waitForPageToBeLoaded() const;
    bool validateContent(const Ks::IString& html) const;

    const BrowserProvider provider_;
    const Ks::IString pattern_, expected_;
    const bool useRegex_, waitForContent_;
};

}  // namespace Ku
