# Sourced by run and test: installs missing packages, configures and builds. Changes no folder,
# since the caller's arguments may be relative paths.
root=$(realpath "${BASH_SOURCE[0]}")
root=${root%/tools/*}
build=${ORVALIS_BUILD:-$root/build}
packages=("$root/packages.txt")

install_missing() {
    # The state changes with every installation, so the usual check costs 2 ms.
    local state missing sudo= known=$build/state-${#packages[@]}
    [ -f /var/lib/dpkg/status ] || { echo "Only Debian and its relatives can install what is needed" >&2; exit 1; }
    state=$(stat -c '%i %Y %s' "${packages[@]}" /var/lib/dpkg/status)
    [ -f "$known" ] && [ "$state" = "$(<"$known")" ] && return
    local wanted
    wanted=$(sed 's/#.*//' "${packages[@]}" | tr -s ' \n' '\n')
    missing=$(comm -23 <(sort -u <<<"$wanted" | sed '/^$/d') \
        <(dpkg-query -W -f '${db:Status-Abbrev} ${Package}\n' | sed -n 's/^ii  //p' | sort -u))
    command -v npm > /dev/null && missing=$(grep -vx npm <<<"$missing" || true)    # it came with another Node.js
    if [ -n "$missing" ]; then
        [ "$(id -u)" = 0 ] || sudo=sudo
        if [ -n "$sudo" ] && ! command -v sudo > /dev/null; then
            echo "Some packages are missing. Type this as root, then start again:" >&2
            echo "apt-get update && apt-get install -y --no-install-recommends" $missing >&2
            exit 1
        fi
        echo "Installing" $missing >&2
        # A new machine may still be busy with its own updates: wait for them.
        local apt=($sudo env DEBIAN_FRONTEND=noninteractive LC_ALL=C apt-get -o DPkg::Lock::Timeout=600 -o APT::Status-Fd=1)
        quietly "${apt[@]}" update
        quietly "${apt[@]}" install -y --no-install-recommends $missing
    fi
    stat -c '%i %Y %s' "${packages[@]}" /var/lib/dpkg/status > "$known"
}

# Shows a command's output only when it fails, and what `watch_steps` picks out of it.
quietly() {
    local said
    said=$(set -o pipefail; "$@" 2>&1 9>&- | watch_steps) || { echo "$said" >&2; echo "Failed: $*" >&2; give_to_owner; exit 1; }
}

# Shows how much apt-get will download and how much space that takes, and on a terminal how far it or ninja is, in one line
# that moves. Passes the other lines on.
watch_steps() {
    local line now shown= clear=
    [ ! -t 2 ] || clear=$'\r\e[K'
    while IFS= read -r line || [ -n "$line" ]; do
        case $line in
            dlstatus:*) now="Downloading: ${line#*:*:}" now="${now%%.*} %" ;;
            pmstatus:*) now="Installing: ${line#*:*:}" now="${now%%.*} %" ;;
            step\ *) now="Building: ${line%%: *}" ;;
            'Need to get '* | 'After this operation, '*) echo "$clear$line" >&2; continue ;;
            *) echo "$line"; continue ;;
        esac
        [ -z "$clear" ] || [ "$now" = "$shown" ] || printf %s "$clear$now" >&2
        shown=$now
    done
    [ -z "$shown" ] || printf %s "$clear" >&2
}

# What root builds belongs to whoever has the checkout, so that they can go on without root.
give_to_owner() {
    [ "$(id -u)" != 0 ] || [ "$(stat -c %u "$root")" = 0 ] || chown -R --no-dereference --reference="$root" "$build"
}

make_program() {
    [ -d "$build" ] || mkdir -p "$build"
    exec 9> "$build/lock"
    flock 9    # of two runs at once, one waits
    install_missing
    if [ ! -f "$build/build.ninja" ]; then
        echo "Building; the first time takes some minutes" >&2
        quietly cmake -G Ninja -S "$root" -B "$build"
    fi
    NINJA_STATUS="step %f of %t: " quietly ninja -C "$build" "$@"
    give_to_owner
    exec 9>&-
    export OMP_WAIT_POLICY=passive OMP_NUM_THREADS=${OMP_NUM_THREADS:-$(nproc)}
    export GLIBC_TUNABLES=glibc.malloc.hugetlb=1:glibc.malloc.mmap_threshold=1073741824:glibc.malloc.trim_threshold=4294967296
}
