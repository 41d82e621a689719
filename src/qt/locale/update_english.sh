#!/usr/bin/env bash
# Writes quorvane_en.ts anew: the texts that count something, so that they read "1 block" and "2 blocks" where
# the source has "%n block(s)". Run it when such a text has changed.
set -euo pipefail
cd "$(dirname "$0")"
sources=$(mktemp -d)
trap 'rm -r "$sources"' EXIT
cp -r .. "$sources/qt"
# lupdate takes the marks in 1'000 for quotes.
find "$sources" -name '*.cpp' -o -name '*.h' | xargs sed -i "s/\([0-9]\)'\([0-9]\)/\1\2/g"
rm -f quorvane_en.ts
lupdate -silent -pluralonly -locations none -target-language en -I "$sources" "$sources/qt" -ts quorvane_en.ts
awk '
    /<source>/ { text = $0; gsub(/^ *<source>|<\/source>$/, "", text); form = 0 }
    /<numerusform>/ {
        result = text
        gsub(/\(s\)/, form++ ? "s" : "", result)
        sub(/<numerusform>.*/, "")
        $0 = $0 "<numerusform>" result "</numerusform>"
    }
    { sub(/ type="unfinished"/, ""); print }
' quorvane_en.ts > "$sources/complete"
cp "$sources/complete" quorvane_en.ts
