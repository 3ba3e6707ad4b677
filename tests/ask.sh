#!/usr/bin/env bash
# The script of docs/browser.md against a server of its own: tests/ask.sh BUILD_FOLDER
set -euo pipefail
build=$(cd "$1" && pwd)
page=$(realpath "$(dirname "$0")/../docs/browser.md")
here=$(mktemp -d)
port=$((30000 + $$ % 1300 * 2))
trap '[ -z "${server:-}" ] || { kill $server; wait $server || true; }; rm -rf "$here"' EXIT
fail() { echo "FAILED: $*"; cat said; exit 1; }

cd "$here"
start=("$build/korbserver" -r "$here/registry" -k test)
"${start[@]}" INSTALL "PATH=$here" >said 2>&1
printf '%s\n' 'WEBINTERFACE YES' "TCPPORT $port" "HTTPSPORT $((port + 1))" "SHMPORT $port" >>zoruzev.opt
"${start[@]}" FORMAT 1 log.vol=33 1 db.vol=33 >said 2>&1
printf '%s\n' 'REGISTER ADMIN WATCH itsword' 'REGISTER ADMIN BOSS itsword' 'GRANT AUTHORITY BOSS CLASSES=SYSTEM' \
    'REGISTER NODE ANN secretword CONTACT="<Ann & Ben>"' "DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=$here" \
    'BACKUP DB DEVCLASS=FILES TYPE=FULL WAIT=YES' >commands
"${start[@]}" RUNFILE commands >said 2>&1
"${start[@]}" SERVICE >log 2>&1 &
server=$!

sed -n "/^#!/,/^\`\`\`/ {/^\`\`\`/d; s/1543/$((port + 1))/; p}" "$page" >ask
sed 's/=watch/=boss/' ask >boss
export KORB_PASSWORD=itsword
for _ in {1..300}; do
    ! sh ask 'QUERY NODE' >said 2>&1 || break
    sleep 0.1
done
grep -q ANN said || fail "it does not give a command"

sh ask >said 2>&1
grep -q 'ANN .*<Ann & Ben>' said || fail "it does not say who was not backed up"
sh boss 'LOCK NODE ANN' >said 2>&1
for _ in {1..30}; do # the first page is kept for a while, and this machine's disk may be nearly full
    sh ask 2>&1 | grep -v '^Nearly full\|^ FILES' >said || true
    [ -s said ] || break
    sleep 0.5
done
[ ! -s said ] || fail "it says something though all is well"

! KORB_PASSWORD=other sh ask >said 2>&1 && grep -q password said || fail "a wrong password looks as if all were well"
kill $server
wait $server || true
server=
! sh ask >said 2>&1 && grep -q connect said || fail "a server that is off looks as if all were well"
echo "The script says what the first page names."
