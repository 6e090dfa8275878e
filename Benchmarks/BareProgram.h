#pragma once

/// What the start of the program is compared with: this program, when it is called with this word, shows one
/// web page.
inline constexpr char barePageArgument[] = "showPage";
int showBarePage();
