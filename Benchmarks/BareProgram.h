#pragma once

/// The benchmark program, started with this argument, only shows one web page. The application's start and
/// memory are compared with it.
inline constexpr char barePageArgument[] = "showPage";
int showBarePage();
