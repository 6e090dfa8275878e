/*
 * Fills the numbered places of a text with boost::wformat, each argument taking the next number.
 */
#include "UI/Commands/Support/Localized.h"

#include <boost/format.hpp>

namespace Ku::Commands {

Ks::IString withArguments(const Ks::IString& text, std::initializer_list<Ks::IString> arguments) {
    boost::wformat format(text);
    // By default boost throws if the text has fewer places than there are arguments, or if it is
    // malformed.
    format.exceptions(boost::io::no_error_bits);
    for (const Ks::IString& argument : arguments)
        format % argument;
    return format.str();
}

}  // namespace Ku::Commands
