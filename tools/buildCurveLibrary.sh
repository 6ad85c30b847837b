#!/usr/bin/env bash
# buildCurveLibrary.sh OUT.wasm.gz  Compiles the Curve25519 functions of libsignal-protocol-c to WebAssembly,
# from the distribution's source package: the same bytes every time.
set -euo pipefail
out=$(realpath -m "$1")
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

# Source packages are read through lists of our own: the system's stay as they are, and no root is needed.
mkdir -p sources lists/partial cache/archives/partial
for file in /etc/apt/sources.list.d/*.sources; do
	[ ! -e "$file" ] || sed 's/^Types:.*/Types: deb-src/' "$file" > "sources/${file##*/}"
done
[ ! -e /etc/apt/sources.list ] || sed -n 's/^deb /deb-src /p' /etc/apt/sources.list > sources/main.list
apt=(apt-get -qq -o Dir::Etc::SourceList=/dev/null -o Dir::Etc::SourceParts="$work/sources"
	-o Dir::State::Lists="$work/lists" -o Dir::Cache="$work/cache" -o APT::Sandbox::User="$(id -un)")
"${apt[@]}" update
"${apt[@]}" source --download-only libsignal-protocol-c
dpkg-source --no-check -x ./*.dsc source > /dev/null # apt has checked it

curve=source/src/curve25519
ed=$curve/ed25519
files=("$curve"/curve25519-donna.c "$ed"/{fe_,ge_,sc_}*.c "$ed"/{open,sign}.c "$ed"/nacl_sha512/{blocks,hash}.c
	"$ed"/additions/{,generalized/}*.c)

clang-19 --target=wasm32-wasi --sysroot=/usr -mexec-model=reactor -O3 -flto -DNDEBUG -w \
	-ffile-prefix-map="$PWD/source"=. \
	-I"$ed" -I"$ed"/nacl_includes -I"$ed"/additions -I"$ed"/additions/generalized -I"$ed"/sha512 \
	"${files[@]}" -o library.wasm -Wl,--gc-sections -Wl,--strip-all -Wl,-z,stack-size=65536 \
	-Wl,--export=malloc -Wl,--export=free -Wl,--export=curve25519_donna \
	-Wl,--export=curve25519_verify -Wl,--export=xed25519_sign
mkdir -p "$(dirname "$out")"
gzip -9n < library.wasm > "$out.new" # a page carries it as letters, which hardly compress any more
mv "$out.new" "$out"
