# Sourced by ./run and ./test. Installs missing packages and configures the compiler cache.

packages=(
    clang-19 libclang-rt-19-dev llvm-19 clang-format clang-tidy-19 cmake ninja-build mold ccache pkg-config
    qt6-base-dev qt6-webengine-dev qt6-webengine-dev-tools qt6-webchannel-dev qt6-svg-dev qt6-declarative-dev
    libboost-dev libtbb-dev nlohmann-json3-dev libsqlite3-dev libzip-dev libcurl4-openssl-dev libcpp-httplib-dev
    libxml2-dev libembree-dev libspnav-dev libocct-data-exchange-dev python3-dev libgtest-dev libgmock-dev
    libbenchmark-dev qt6-image-formats-plugins breeze-icon-theme fonts-noto-core
)

installed=$(dpkg-query -W -f='${Package} ${db:Status-Status}\n' "${packages[@]}" 2>/dev/null || true)
missing=()
for package in "${packages[@]}"; do
    [[ $'\n'$installed$'\n' == *$'\n'"$package installed"$'\n'* ]] || missing+=("$package")
done
if ((${#missing[@]})); then
    echo "Installing: ${missing[*]}" >&2
    as_root=()
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get update -q
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -q --no-install-recommends "${missing[@]}"
fi

# Lets all checkouts on this computer share the compiler cache.
export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=true
export CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime,locale
