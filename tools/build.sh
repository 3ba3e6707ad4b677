# Shared by ./run and ./test: installs what the build lacks, then builds into build/NAME.

packages=(g++ cmake ninja-build ccache lld python3 libssl-dev libisal-dev libxxhash-dev libgtest-dev libsqlite3-dev)

install_packages() {
    local missing=() package as_root=()
    for package in "$@"; do
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing+=("$package")
    done
    [ ${#missing[@]} -eq 0 ] && return
    echo "Installing ${missing[*]}"
    [ "$(id -u)" = 0 ] || as_root=(sudo)
    "${as_root[@]}" apt-get update -qq
    DEBIAN_FRONTEND=noninteractive "${as_root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
}

# build NAME 'TARGET...' CMAKE_OPTION...
build() {
    local folder=build/$1 targets
    read -ra targets <<<"$2"
    shift 2
    cmake -G Ninja -S . -B "$folder" "$@" >"$folder.log" 2>&1 || { cat "$folder.log"; return 1; }
    if [ -e "$folder/${targets[0]}" ]; then
        ninja --quiet -C "$folder" "${targets[@]}" | sed "/no work to do/d"
    else # this takes long, so it shows how far it is
        ninja -C "$folder" "${targets[@]}"
    fi
}
