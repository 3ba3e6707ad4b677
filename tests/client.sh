#!/usr/bin/env bash
# The small client against a server of its own: tests/client.sh BUILD_FOLDER
set -euo pipefail
build=$(cd "$1" && pwd)
here=$(mktemp -d)
port=$((10000 + $$ % 10000 * 2))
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
cp -a "$folder" "$here/first"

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
comes_back "$folder" "$here/first"
runs 0 "$folder"
says 'Backed up 0 files'
sleep 1.1
moment=$(date '+%F %T')
sleep 1.1

# Files that cannot be read or are too large are named, and do not count as deleted; all others are stored.
chmod 0 "$folder/locked" "$folder/secret"
echo changed >>"$folder/nothing"
rm "$folder/link"
ln -s "$(printf '%2000s' | tr ' ' a)" "$folder/long"
head -c 5000000 /dev/zero >"$folder/a"
touch -r "$folder/deep/er/file" "$here/time" # the changed file will have the same size and time
echo ONE >"$folder/deep/er/file"
touch -r "$here/time" "$folder/deep/er/file"
runs 2 "$folder"
says "$folder/locked: Permission denied"
says "$folder/secret: Permission denied"
says "$folder/long: File name too long"
says "$folder/a: it is too large"
says "$folder: 1 of 12 files and folders are gone\.$"
says 'with 0.0 MB'
rm "$folder/long" "$folder/a"
chmod 755 "$folder/locked"
chmod 644 "$folder/secret"
comes_back "$folder" "$folder"
comes_back "$folder" "$here/first" "$moment"

! (: <"/dev/tcp/::1/$port") 2>/dev/null || host='[::1]' comes_back "$folder" "$folder"

# Restores of a part of the folder.
comes_back "$folder/deep" "$folder/deep"
comes_back "$folder/deep/er/file" "$folder/deep/er"
comes_back "$folder/empty" "$folder/empty"
# A folder that was once backed up by itself, and since then only as a part of the folder around it.
runs 0 "$folder/deep"
sleep 1.1
echo newer >"$folder/deep/er/file"
runs 0 "$folder"
comes_back "$folder/deep" "$folder/deep"
sleep 1.1
rm "$folder/deep/er/file" # a deletion stores no version
runs 0 "$folder"
comes_back "$folder/deep" "$folder/deep"
# A part that is backed up by itself, since the backup of the folder around it cannot read it any more.
echo now >"$folder/locked/file"
runs 0 "$folder/locked"
chmod 0 "$folder/locked"
runs 2 "$folder"
chmod 755 "$folder/locked"
comes_back "$folder/locked" "$folder/locked"
runs 0 "$folder"
runs 1 --restore "$folder" "" # an empty target must not mean /
runs 1 --restore "$folder/never" "$here/client/back"
says 'Nothing is stored'
runs 0
says "$folder/deep/er/file"

# Who is kept out by an ACL stays out. The rights of a file's group are the ACL's mask.
rights() { python3 -c 'import os, sys; print(oct(os.stat(sys.argv[1]).st_mode), [(name, os.getxattr(sys.argv[1], name)) for name in sorted(os.listxattr(sys.argv[1]))])' "$1"; }
mkdir "$here/client/pay"
echo much | tee "$here/client/pay/roll" >"$here/client/pay/all"
chown -R 65534:65534 "$here/client/pay" 2>/dev/null || true
python3 - "$here/client/pay" <<'END'
import os, struct, sys
entries = [(1, 7, -1), (2, 4, 1001), (4, 0, -1), (16, 4, -1), (32, 0, -1)]  # the owner, a user, the group, the mask, others
acl = struct.pack("<I", 2) + b"".join(struct.pack("<HHi", *entry) for entry in entries)
for name in "", "/roll": os.setxattr(sys.argv[1] + name, "system.posix_acl_access", acl)
os.setxattr(sys.argv[1] + "/all", "user.note", b"a b\0c")
END
runs 0 "$here/client/pay"
runs 0 "$here/client/pay"
says 'Backed up 0 files'
comes_back "$here/client/pay" "$here/client/pay"
for name in "" /roll /all; do
    [ "$(rights "$here/client/pay$name")" = "$(rights "$here/client/back$name")" ] || fail "rights of pay$name come back otherwise"
done

before=$(rights "$here/client/pay")
chmod 777 "$here/client/pay"
runs 0 --restore "$here/client/pay" "$here/client/pay"
[ "$(rights "$here/client/pay")" = "$before" ] || fail "a restore in place leaves pay open"

# A folder that moves to another disk and leaves a link stays as it was, and is named until it has a backup of its own.
mkdir "$here/client/share" "$here/client/share/"{art,law}
echo law | tee "$here/client/share/law/"{1..9} >/dev/null
echo art >"$here/client/share/art/1"
chmod -R a+rX "$here/client/share"
runs 0 "$here/client/share"
mv "$here/client/share/art" "$here/client/art"
ln -s "$here/client/art" "$here/client/share/art"
for _ in 1 2; do
    runs 2 "$here/client/share"
    says "$here/client/share/art: it is a link now"
done
comes_back "$here/client/share/art" "$here/client/art"
sleep 1.1
echo newer >"$here/client/art/1"
runs 0 "$here/client/share/art" "$here/client/share"
comes_back "$here/client/share/art" "$here/client/art"
sleep 1.1
comes_back "$here/client/share/art" "$here/client/art" "$(date '+%F %T')"

# So it does when a wider backup takes the folder over.
mkdir -p "$here/client/wide/ann/photos"
echo photo | tee "$here/client/wide/ann/photos/"{1..3} >/dev/null
runs 0 "$here/client/wide/ann"
mv "$here/client/wide/ann/photos" "$here/client/photos.far"
ln -s ../../photos.far "$here/client/wide/ann/photos"
for _ in 1 2; do
    runs 2 "$here/client/wide"
    says "$here/client/wide/ann/photos: it is a link now"
done
comes_back "$here/client/wide/ann/photos" "$here/client/photos.far"

# A backup of an inner part of it is not enough, and a large file counts like a folder. What lies on a disk that is
# away, behind a link, stays.
node=EVE # whose pool takes large files
mkdir -p "$here/client/full"/{old/house/{1..3},art} "$here/client/other"
truncate -s 17M "$here/client/full/old/film"
tee "$here/client/full"/{old/house/{1..3},art}/plan <<<plan >/dev/null
runs 0 "$here/client/full/old"
runs 0 "$here/client/full/art"
for moved in old/film old/house art; do
    mv "$here/client/full/$moved" "$here/client/other"
    ln -s "$here/client/other/${moved#*/}" "$here/client/full/$moved"
done
runs 0 "$here/client/other/house/2"
runs 2 "$here/client/full"
for moved in film house; do says "$moved: it is a link now"; done
mv "$here/client/other" "$here/client/other.away"
runs 2 "$here/client/full"
for moved in old art; do runs 0 --restore "$here/client/full/$moved" "$here/client/moved/$moved"; done
mv "$here/client/moved/old"/* "$here/client/moved"
rmdir "$here/client/moved/old"
diff -r "$here/client/moved" "$here/client/other.away" || fail "what has moved is gone"
node=

# A few files that were replaced by others are no trouble.
mkdir -m 777 "$here/client/dumps"
echo one >"$here/client/dumps/monday"
runs 0 "$here/client/dumps"
rm "$here/client/dumps/monday"
echo two >"$here/client/dumps/tuesday"
runs 0 "$here/client/dumps"

# More large files than a transaction may have changes.
mkdir "$here/client/photos"
head -c 6000000 /dev/zero | split -b 600000 - "$here/client/photos/"
chmod -R a+rX "$here/client/photos"
runs 0 "$here/client/photos"
! grep 'goes on' "$here/said" || fail "the server ends the session"

# A folder in whose place a link leads to its new name.
mkdir -p "$here/client/site/now"
echo one >"$here/client/site/now/page"
chmod -R a+rX "$here/client/site"
runs 0 "$here/client/site"
mv "$here/client/site/now" "$here/client/site/one"
ln -s one "$here/client/site/now"
runs 0 "$here/client/site"
comes_back "$here/client/site" "$here/client/site"

# A folder that has its own backup becomes a part of the one around it. What is excluded stays as it was.
mkdir -p "$here/client/work/cache"
echo 1 | tee "$here/client/work/letter" "$here/client/work/cache/old" >/dev/null
chmod -R a+rX "$here/client/work"
runs 0 "$here/client/work/cache"
runs 0 "$here/client/work"
mv "$here/client/work/cache/old" "$here/client/work/cache/new"
mkdir -p "$here/client/work/papers/cache"
runs 0 --exclude "$here/client/*/cache" "$here/client/work"
runs 0 --restore "$here/client/work/cache" "$here/client/kept"
[ "$(ls "$here/client/kept")" = old ] || fail "what is excluded has changed"
comes_back "$here/client/work/papers" "$here/client/work/papers"
runs 0 "$here/client/work/cache"
comes_back "$here/client/work" "$here/client/work"
ln "$here/client/work/letter" "$here/client/work/link"
runs 0 "$here/client/work"
says 'Backed up 2 files' # the link and the folder: the letter itself has only a new ctime
comes_back "$here/client/work" "$here/client/work"

# A folder that is named by a link is stored by its own name, and the link in the folder around it.
mv "$here/client/work/cache" "$here/client/cache"
ln -s ../cache "$here/client/work/cache"
sleep 1.1
runs 0 "$here/client/work/cache"
comes_back "$here/client/work" "$here/client/work"

# A single file comes back to its old place, also after a backup that came amid its restore.
chmod 777 "$here/client/work"
rm "$here/client/work/letter"
: >"$here/client/work/.korb-0"
runs 2 "$here/client/work"
says 'a restore works here'
runs 0 --restore "$here/client/work/papers" "$here/client/papers"
[ "$(stat -c %a "$here/client/papers")" = 755 ] || fail "a folder has the rights that it has during a restore"
runs 0 --restore "$here/client/work/letter" "$here/client/work/letter"
cmp "$here/client/work/letter" "$here/client/work/link" || fail "the letter comes back otherwise"

# A restore of the wrong date is killed, people work on, and at night comes a backup. It keeps the rights that the server has of
# unfinished folders, and takes those that people have given. The next restore leaves nothing of the first one.
node=EVE
cut=$here/client/cut
"${as_user[@]}" mkdir -p "$cut"/{new/er,open,share}
chmod 755 "$cut"/{new,new/er,open}
chmod 1777 "$cut/share"
echo old >"$cut/letter"
truncate -s 300M "$cut/film"
runs 0 "$cut"
sleep 1.1
wrong=$(date '+%F %T')
sleep 1.1
echo more >>"$cut/film"
runs 0 "$cut"
rm -r "$cut"/{film,new}
restores_film() { # DATE...
    background EVE --restore "$cut" "$cut" "$@" >"$here/said" 2>&1
    film=$!
    until [ -n "$(find "$cut" -name '.korb-?*' -size +1M)" ]; do
        kill -0 $film || fail "the restore has ended"
        sleep 0.01
    done
}
restores_film "$wrong"
kill -9 $film
wait $film || true
chmod 700 "$cut/open"
runs 2 "$cut"
says 'a restore works here'
runs 0 --restore "$cut" "$cut"
(cd "$cut" && find . -mindepth 1 -printf '%P %m\n' | sort | xargs) >"$here/said"
says '^film 644 letter 644 new 755 new/er 755 open 700 share 1777$'
# Of two restores at once, the second one is killed when the first has ended. The film is whole, and the next restore leaves
# nothing of it. A folder that a new system has opened is closed at once.
rm "$cut/film"
chmod 755 "$cut/open"
restores_film
[ "$(stat -c %a "$cut/open")" = 700 ] || fail "the rights of a new system stay while a restore works"
other=$film
restores_film
wait $other || fail "a restore fails while another one works"
kill -9 $film || true
wait $film || true
[ "$(stat -c %s "$cut/film")" = 314572805 ] || fail "half a film counts as restored"
runs 0 --restore "$cut" "$cut"
runs 0 "$cut"
rm "$cut/film"
restores_film --replace # which goes for what was there before
echo new >"$cut/letter"
! wait $film || fail "what was saved meanwhile is not named"
says 'letter: it is newer here'
[ "$(<"$cut/letter")" = new ] || fail "what was saved meanwhile is gone"
chmod 1700 "$cut/share" # as a restore makes it
runs 0 "$cut"
runs 0 --restore "$cut/share" "$here/client/shut"
[ "$(stat -c %a "$here/client/shut")" = 1700 ] || fail "a folder that was closed comes back open"
if [ "$(id -u)" = 0 ]; then # what others hide from a user is not missing
    chown 0 "$cut/new"
    chmod 700 "$cut/new"
    runs 2 --restore "$cut" "$cut"
    [ ! -e "$cut/.korb-0" ] || fail "a restore counts as unfinished for good"
fi
node=

# A newer one stays, as long as nobody says that it may go. So does a file in the place of a folder.
rm -r "$here/client/work/papers"
echo newer | tee "$here/client/work/letter" >"$here/client/work/papers"
runs 2 --restore "$here/client/work" "$here/client/work"
says 'letter: it is newer here'
[ "$(<"$here/client/work/papers")" = newer ] || fail "a file in the place of a folder is gone"
[ "$(<"$here/client/work/letter")" = newer ] || fail "a newer file is gone"
mkdir "$here/client/desktop"
echo newer >"$here/client/desktop/letter"
runs 2 --restore "$here/client/work/letter" "$here/client/desktop"
says 'letter: it is newer here'
runs 0 --restore --replace "$here/client/work" "$here/client/work"
cmp "$here/client/work/letter" "$here/client/work/link" || fail "a newer file stays"
[ -d "$here/client/work/papers" ] || fail "a file stays in the place of a folder"

# For a week after a machine was replaced nothing counts as deleted: a file in the place of an old folder is named.
if unshare -um true 2>/dev/null; then
    mkdir -p "$here/client/desk/plan"
    echo old >"$here/client/desk/plan/1"
    runs 0 "$here/client/desk"
    sleep 1.1
    rm -r "$here/client/desk/plan"
    echo new >"$here/client/desk/plan"
    here_as_user=("${as_user[@]}")
    as_user=(unshare -u sh -c 'hostname new; exec "$@"' sh "${as_user[@]}")
    runs 0 "$here/client/desk"
    as_user=("${here_as_user[@]}")
    runs 2 --restore "$here/client/desk" "$here/client/new desk"
    says 'plan: Is a directory'
    runs 0 --restore "$here/client/desk/plan" "$here/client/new plan"
    cmp "$here/client/desk/plan" "$here/client/new plan/plan" || fail "the new plan is gone"

    # A new disk counts as empty, though it has lost+found, and not yet the place of the disk that was mounted in it.
    mkdir "$here/client/disk"
    as_user=(unshare -m sh -c 'mount -t tmpfs none disk; eval "$made"; exec "$@"' sh "${as_user[@]}")
    made='touch disk/letter; mkdir disk/inner; mount -t tmpfs none disk/inner' node=EVE runs 0 "$here/client/disk"{,/inner}
    made='mkdir disk/lost+found' node=EVE runs 1 "$here/client/disk"
    says 'empty'
    as_user=("${here_as_user[@]}")
fi

# A folder whose disk is gone.
mv "$folder" "$folder.away"
mkdir -m 777 "$folder"
runs 1 "$folder"
says 'empty'

# Alone on a machine: without libraries, and with other ways to find hosts than the client has in itself.
if [ "$(id -u)" = 0 ] && grep -q '^KORB_SANITIZE:STRING=$' "$build/CMakeCache.txt"; then
    mkdir "$here/client/etc"
    echo '127.0.0.1 lonely' >"$here/client/etc/hosts"
    echo 'hosts: modules' >"$here/client/etc/nsswitch.conf"
    chroot "$here/client" /korb-backup "lonely:$port" ANN --restore "$folder" /alone >"$here/said" 2>&1 || fail "the client alone"
    diff -r --no-dereference "$folder.away" "$here/client/alone" >"$here/said" || fail "files come back otherwise"
fi

# An enciphered connection, and one that must be refused.
cp "$here/server/cert.arm" "$here/client"
KORB_CERTIFICATE=cert.arm port=$((port + 1)) comes_back "$folder" "$folder.away"
openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -keyout /dev/null -out "$here/client/other.arm" 2>/dev/null
KORB_CERTIFICATE=other.arm port=$((port + 1)) runs 1 --restore "$folder" "$here/client/back"
says 'not trusted'
KORB_CERTIFICATE=cert.arm runs 1 --restore "$folder" "$here/client/back"
KORB_PASSWORD=wrong runs 1 --restore "$folder" "$here/client/back"
says 'password'
node=BEN runs 1 "$folder"
says 'its password is right'
node=CY runs 1 "$folder.away"
says 'is full'

wait $waits || fail "the backup that waited ends with $?: $(cat "$here/client/waits.said")"
# Old versions that the server no longer keeps are missing in a restore at a date, which says so.
rm -r "$here/client/back"
runs 0 --restore "$folder" "$here/client/back" "$moment"
says 'only some old versions'
[ "$(stat -c %a "$here/client/back")" = "$(stat -c %a "$folder.away")" ] || fail "a folder has lost its rights"
node=EVE runs 1 --restore "$folder" "$here/client/back" 2001-02-03
says 'old versions for 30 days: what was changed'
wait $third || fail "the client that found no session ends with $?: $(cat "$here/client/third.said")"
wait $client || fail "the backup whose server was killed ends with $?: $(cat "$here/client/long.said")"
mv "$here/client/long.said" "$here/said"
says 'goes on'
says 'Backed up 4001 files with 20.0 MB'
node=DORA comes_back "$long" "$long"
rm "$long"/[b-z]*
node=DORA runs 2 "$long"
says "$long: 3324 of 4001 .*not mounted"

# The server knows how many files the client could not store, and that another backup was refused.
kill $server
wait $server || true
server=
printf '%s\n' "SELECT FAILED FROM SUMMARY WHERE ENTITY='ANN' AND ACTIVITY='BACKUP' AND FAILED>1" \
    "SELECT ENTITY FROM SUMMARY WHERE SUCCESSFUL=NO" "SELECT 'told by',ENTITY FROM SUMMARY WHERE FAILED=1" >"$here/commands"
"${start[@]}" RUNFILE "$here/commands" >"$here/said" 2>&1
says '^ *4$'
says '^CY$'
says '^told by *CY'

# A backup set has the state of its day, also of folders that were once backed up by themselves, when all else is gone.
printf '%s\n' 'GENERATE BACKUPSET ANN YEAR DEVCLASS=FILES WAIT=YES' 'DELETE FILESPACE ANN * WAIT=YES' >"$here/commands"
"${start[@]}" RUNFILE "$here/commands" >"$here/said" 2>&1
serve
runs 0
set=$(grep -ao 'YEAR\.[0-9]*' "$here/said")
for path in "" /deep /locked /empty /large; do comes_back "$folder$path" "$folder.away$path" "${set,,}"; done
runs 1 --restore "$folder" "$here/client/back" YEAR.0
says 'no backup set'
echo "The client works."
