#include <clocale>
#include <locale>

// std::filesystem::path turns wide texts into file names, and back, with a converter of this class. The
// standard library makes it for the "C" locale, which knows no letter beyond ASCII: a design named "Gehäuse"
// could not be opened. File names are UTF-8 here, whatever the user's language is.
namespace std {

codecvt<wchar_t, char, mbstate_t>::codecvt(size_t references)
    : __codecvt_abstract_base<wchar_t, char, mbstate_t>(references),
      _M_c_locale_codecvt(::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)) {}

}  // namespace std
