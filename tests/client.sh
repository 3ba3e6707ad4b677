#!/usr/bin/env bash
# The small client against a server of its own: tests/client.sh BUILD_FOLDER
set -euo pipefail
build=$(cd "$1" && pwd)
here=$(mktemp -d)
port=$((28000 + $$ % 1000 * 2))
trap 'kill -9 ${other:-} ${third:-} ${client:-} ${film:-} ${waits:-} ${holder:-} 2>/dev/null || true; [ -z "${server:-}" ] || { kill $server; wait $server || true; }; rm -rf "$here"' EXIT
fail() { echo "FAILED: $*"; cat "$here/said"; exit 1; }

# ---- A server ----
start=("$build/korbserver" -r "$here/registry" -k test)
mkdir "$here/files"
"${start[@]}" INSTALL "PATH=$here/server" >"$here/said" 2>&1
printf '%s\n' "TCPPORT $port" "SSLTCPPORT $((port + 1))" "SHMPORT $((port + 1))" 'MAXSESSIONS 2' 'TXNGROUPMAX 16' >>"$here/server/zoruzev.opt"
"${start[@]}" FORMAT 1 log.vol=33 1 db.vol=33 >"$here/said" 2>&1
printf '%s\n' 'DEFINE VOLUME BACKUPPOOL b.vol FORMATSIZE=64' 'UPDATE STGPOOL BACKUPPOOL MAXSIZE=4M' 'REGISTER NODE ANN secretword' \
    'REGISTER NODE BEN secretword SESSIONINIT=SERVERONLY HLADDRESS=localhost LLADDRESS=1' 'COPY DOMAIN STANDARD FULL' \
    'UPDATE COPYGROUP FULL STANDARD STANDARD DESTINATION=ARCHIVEPOOL' 'ACTIVATE POLICYSET FULL STANDARD' \
    'REGISTER NODE CY secretword DOMAIN=FULL' 'REGISTER NODE DORA secretword' "DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=$here/files" \
    'DEFINE STGPOOL FILES FILES MAXSCRATCH=9' 'COPY DOMAIN STANDARD FILES' \
    'UPDATE COPYGROUP FILES STANDARD STANDARD DESTINATION=FILES VEREXISTS=NOLIMIT VERDELETED=NOLIMIT' \
    'ACTIVATE POLICYSET FILES STANDARD' 'REGISTER NODE EVE secretword DOMAIN=FILES' >"$here/commands"
"${start[@]}" RUNFILE "$here/commands" >"$here/said" 2>&1
serve() {
    "${start[@]}" SERVICE >"$here/said" 2>&1 &
    server=$!
    for _ in {1..300}; do
        ! (: <"/dev/tcp/localhost/$port") 2>/dev/null || break
        sleep 0.1
    done
}
serve

# ---- The client, as an ordinary user who cannot read everything ----
as_user=()
[ "$(id -u)" != 0 ] || as_user=(setpriv --reuid=65534 --regid=65534 --clear-groups)
mkdir "$here/client"
cp "$build/korb-backup" "$here/client" # the client needs no other file
folder=$here/client/folder
export KORB_PASSWORD=secretword
# runs CODE WORDS...: runs the client, which must end with this exit code
runs() {
    local wanted=$1 code=0
    shift
    (cd "$here/client" && "${as_user[@]}" ./korb-backup "${host:-localhost}:$port" "${node:-ANN}" "$@") >"$here/said" 2>&1 || code=$?
    [ $code = "$wanted" ] || fail "exit code $code of korb-backup $*"
}
says() { grep -q -- "$1" "$here/said" || fail "it does not say $1"; }
comes_back() { # PATH WHAT [DATE]: a restore of PATH gives the same files as WHAT
    rm -rf "$here/client/back"
    runs 0 --restore "$1" "$here/client/back" "${@:3}"
    diff -r --no-dereference "$2" "$here/client/back" >"$here/said" || fail "$1 comes back otherwise"
}
until_says() { # WORDS COMMAND...: repeats the command until it says these words
    for _ in {1..300}; do
        ! "${@:2}" 2>&1 | grep -q -- "$1" || return 0
        sleep 0.1
    done
    fail "${*:2} never says $1"
}
background() { "${as_user[@]}" "$here/client/korb-backup" "localhost:$port" "$@" & }
mkdir -p "$folder/deep/er" "$folder/locked" "$folder/empty"
echo one >"$folder/deep/er/file"
echo two >"$folder/locked/file"
echo three >"$folder/secret"
: >"$folder/nothing"
head -c 3000000 /dev/urandom >"$folder/large"
ln -s nowhere "$folder/link"
printf 'x' >"$folder/"$'odd \351\030*\n'
chmod 755 "$here"
chown -R 65534:65534 "$here/client" 2>/dev/null || true

# A backup whose server is killed in the middle. It goes on when the server is back, beside all others.
long=$here/client/long
mkdir "$long"
head -c 20000000 /dev/urandom | split -a 3 -b 5000 - "$long/"
chmod -R a+rX "$long"
touch "$here/begin"
background DORA "$long" >"$here/client/long.said" 2>&1
client=$!
background ANN "$long" >/dev/null 2>&1
other=$!
until [ "$here/server/b.vol" -nt "$here/begin" ]; do
    kill -0 $client || fail "the backup has ended"
    sleep 0.01
done
# These two have all sessions of the server: the next client waits.
until_says 'started for node ANN' cat "$here/said"
until_says 'started for node DORA' cat "$here/said"
kill -STOP $client $other
locks=$(grep -o 'korb-[0-9a-f]*' /proc/net/unix)
background CY >"$here/client/third.said" 2>&1
third=$!
until_says 'for CY .* refused' cat "$here/said"
kill -CONT $client
kill -9 $other $server
wait $server 2>/dev/null || true
sed -i /MAXSESSIONS/d "$here/server/zoruzev.opt"
serve

# A lock that another user has taken holds up nothing.
if [ "$(id -u)" = 0 ]; then
    python3 - $locks >"$here/held" <<'END' &
import contextlib, signal, socket, sys
held = [socket.socket(socket.AF_UNIX) for _ in sys.argv[1:]]
for one, name in zip(held, sys.argv[1:]):
    with contextlib.suppress(OSError): one.bind(f"\0{name}".ljust(108, "\0")), one.listen()
print("held", flush=True), signal.pause()
END
    holder=$!
    until_says held cat "$here/held"
    runs 0 "$long"
    ! grep 'An earlier backup' "$here/said" || fail "another user's lock counts"
    kill $holder
fi

# A file that takes longer than the machine is online holds up no others.
laptop=$here/client/laptop
mkdir -p "$laptop/notes"
echo old >"$laptop/notes/plan"
runs 0 "$laptop/notes"
sleep 1.1
echo newer >"$laptop/notes/plan"
truncate -s 1T "$laptop/film" # too large for the pool, which only the end of the file tells
echo letter | tee "$laptop/letter"{1..3} >/dev/null
background ANN "$laptop" >/dev/null 2>&1
film=$!
until_says "$laptop/letter3" "$here/client/korb-backup" "localhost:$port" ANN
kill -9 $film
wait $film || true
comes_back "$laptop/notes" "$laptop/notes" # though only an older backup has ended

# A session that the server takes for living has the node's mount point: the next one waits. What is written in the
# meantime is named.
truncate -s 300M "$laptop/film"
background EVE "$laptop" >"$here/client/film.said" 2>&1
film=$!
until [ -n "$(find "$here/files" -size +1M)" ]; do
    kill -0 $film || fail "the backup has ended"
    sleep 0.01
done
kill -STOP $film
touch "$laptop/film"
background EVE "$folder" >"$here/client/waits.said" 2>&1
waits=$!
until_says 'EVE .* already uses as many mount points' cat "$here/said" # what the server says
kill -CONT $film
! wait $film || fail "a backup of a file that has changed is taken for a sound one"
mv "$here/client/film.said" "$here/said"
says "$laptop/film: it was written"

runs 0 "$folder"
comes_back "$folder" "$folder"
! (: <"/dev/tcp/::1/$port") 2>/dev/null || host='[::1]' comes_back "$folder" "$folder"
runs 1 --restore "$folder" "" # an empty target must not mean /

# Of two restores at once, the second one is killed when the first has ended. The film is whole, and the next restore leaves
# nothing of the other.
node=EVE
restores_film() {
    background EVE --restore "$cut" "$cut" >"$here/said" 2>&1
    film=$!
    until [ -n "$(find "$cut" -name ".korb-*.$film-*" -size +1M)" ]; do
        kill -0 $film || fail "the restore has ended"
        sleep 0.01
    done
}
for name in film "$(printf 'film%.0s' {1..40})"; do # the half of the latter does not have its whole name
    cut=$here/client/cut${#name}
    "${as_user[@]}" mkdir "$cut"
    truncate -s 300M "$cut/$name"
    runs 0 "$cut"
    rm "$cut/$name"
    restores_film
    other=$film
    kill -STOP $other # else it can have ended before the next one looks
    restores_film
    kill -CONT $other
    wait $other || fail "a restore fails while another one works"
    kill -9 $film || true
    wait $film || true
    [ "$(stat -c %s "$cut/$name")" = 314572800 ] || fail "half a film counts as restored"
    runs 0 --restore "$cut" "$cut"
    runs 0 "$cut"
done
node=

if unshare -um true 2>/dev/null; then
    # A machine with another name is another one.
    here_as_user=("${as_user[@]}")
    as_user=(unshare -u sh -c 'hostname new; exec "$@"' sh "${as_user[@]}")
    runs 0 "$folder"
    says 'another machine has backed it up'
    as_user=("${here_as_user[@]}")

    # A new disk counts as empty, though it has lost+found, and not yet the place of the disk that was mounted in it.
    mkdir "$here/client/disk"
    as_user=(unshare -m sh -c 'mount -t tmpfs none disk; eval "$made"; exec "$@"' sh "${as_user[@]}")
    made='touch disk/letter; mkdir disk/inner; mount -t tmpfs none disk/inner' node=EVE runs 0 "$here/client/disk"{,/inner}
    made='mkdir disk/lost+found' node=EVE runs 1 "$here/client/disk"
    says 'empty'
    as_user=("${here_as_user[@]}")

    # A copy of a disk that is mounted has what a power failure leaves.
    mkdir "$here/mnt"
    truncate -s 64M "$here/disk"
    if /sbin/mkfs.ext4 -q "$here/disk" && unshare -m mount -o loop "$here/disk" "$here/mnt"; then
        unshare -m sh -exc 'cd "$0"; mount -o loop,commit=1 disk mnt; client/korb-backup "$1" ANN --restore "$2" mnt/back; sleep 3
            cp disk copy; umount mnt; mount -o loop copy mnt; diff -r --no-dereference "$2" mnt/back' \
            "$here" "localhost:$port" "$folder" >"$here/said" 2>&1 || fail "a power failure spoils what a restore has brought"
    fi
fi

# Alone on a machine: without libraries, and with other ways to find hosts than the client has in itself.
if [ "$(id -u)" = 0 ] && grep -q '^KORB_SANITIZE:STRING=$' "$build/CMakeCache.txt"; then
    mkdir "$here/client/etc"
    echo '127.0.0.1 lonely' >"$here/client/etc/hosts"
    echo 'hosts: modules' >"$here/client/etc/nsswitch.conf"
    chroot "$here/client" /korb-backup "lonely:$port" ANN --restore "$folder" /alone >"$here/said" 2>&1 || fail "the client alone"
    diff -r --no-dereference "$folder" "$here/client/alone" >"$here/said" || fail "files come back otherwise"
fi

# An enciphered connection, and one that must be refused.
cp "$here/server/cert.arm" "$here/client"
KORB_CERTIFICATE=cert.arm port=$((port + 1)) comes_back "$folder" "$folder"
openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -keyout /dev/null -out "$here/client/other.arm" 2>/dev/null
KORB_CERTIFICATE=other.arm port=$((port + 1)) runs 1 --restore "$folder" "$here/client/back"
says 'not trusted'
KORB_CERTIFICATE=cert.arm runs 1 --restore "$folder" "$here/client/back"
KORB_PASSWORD=wrong runs 1 --restore "$folder" "$here/client/back"
says 'password'
node=BEN runs 1 "$folder"
says 'its password is right'
node=CY runs 1 "$folder"
says 'is full'

wait $waits || fail "the backup that waited ends with $?: $(cat "$here/client/waits.said")"
wait $third || fail "the client that found no session ends with $?: $(cat "$here/client/third.said")"
wait $client || fail "the backup whose server was killed ends with $?: $(cat "$here/client/long.said")"
mv "$here/client/long.said" "$here/said"
says 'goes on'
says 'Backed up 4001 files with 20.0 MB'
node=DORA comes_back "$long" "$long"
echo "The client works."
