#pragma once

#include "Platform/Base/Paths.h"
#include "Platform/Base/Test/Validation.h"
#include "UI/Commands/Support/Localized.h"

namespace Ku {

using Ks::Test::Validation::nameParameter;
using Ks::Test::Validation::ValidationDef;
using Parameters = Ks::TextCommandParameters;

/// A validator that writes its result to an XML file. The first parameter becomes a part of the file's name,
/// so that a script can write several results of the same type.
class XMLValidator : public Ks::Test::TestValidator {
protected:
    /// If `root` is empty, the root element has the name of the type.
    XMLValidator(const Ks::HString& type, const Parameters& parameters, const Ks::HString& root = {})
        : TestValidator(type, Ks::ToHString(parameters[0]), ".xml"),
          parameters(parameters),
          root_(root.empty() ? type : root) {}

    /// Fills the root element. If this returns false, no result is written.
    virtual bool record(const Ks::XMLNode& root, Ks::Status& status) = 0;

    void onGenerateResult(const Ks::Test::TestContext&, const std::filesystem::path& result,
                          Ks::Status& status) override {
        Ks::XMLDocument document;
        document.setRoot(document.createNode(root_));
        if (record(document.root(), status))
            document.save(result, status);
    }

    const Parameters& parameters;

private:
    const Ks::HString root_;
};

/// Appends a new element and returns it.
inline Ks::XMLNode addElement(const Ks::XMLNode& parent, std::string_view name, std::string_view text = {}) {
    return parent.pushBack(Ks::XMLDocument().createNode(Ks::Test::TestValidator::xmlName(name), text));
}

/// Returns the name for a number. The first name belongs to 0. For other numbers, `otherwise` is returned.
inline const char* nameOf(int number, std::initializer_list<const char*> names, const char* otherwise) {
    return number >= 0 && number < int(names.size()) ? names.begin()[number] : otherwise;
}

/// The function that a `ValidationDef` calls. Passes the parameters of `Test.Validate` to the validator.
template <class Validator>
void runValidator(const Parameters& parameters, Ks::Status& status) {
    Validator(parameters).validate(status);
}

}  // namespace Ku
