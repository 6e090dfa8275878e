#pragma once

/// The benchmark program, started with this argument, only shows one web page. The start of the program is
/// compared with it.
inline constexpr char barePageArgument[] = "showPage";
int showBarePage();
