#!/bin/sh
# The head of an installer on Linux: `sh NAME.exe ARGUMENTS`. Behind its last line stand the archiver, a block of
# configuration, and the archive. The archiver's length is filled in when the application folder is laid out.
fail() {
  echo "$1" >&2
  exit 1
}
self=$(readlink -f -- "$0")
folder=$(mktemp -d) || fail "无法写入临时文件夹。The temporary folder can't be written."
trap 'rm -rf "$folder"' EXIT
trap 'exit 1' HUP INT TERM
behind() { tail -n +"$(($(grep -a -n -m 1 '^exit 0$' "$self" | cut -d : -f 1) + 1))" "$self"; }
behind | head -c ARCHIVER_LENGTH >"$folder/7za"
chmod +x "$folder/7za"
behind | tail -c +$((ARCHIVER_LENGTH + 1)) | head -n 2 | sed -n 's/^Title="\(.*\)".*/\1/p'
full="安装未完成：磁盘空间不足。Setup didn't finish: the disk is full."
if ! LC_ALL=C.UTF-8 "$folder/7za" x -t7z -y -o"$folder/files" "$self" >/dev/null 2>&1; then
  # It ends alike on a full disk and with a damaged archive, but only a whole one passes its test.
  ! "$folder/7za" t -t7z "$self" >/dev/null 2>&1 || fail "$full"
  fail '安装包已损坏或不完整，请重新获取。The installer is damaged or incomplete.'
fi
sh "$folder/files/setup.sh" "$@"
case $? in
  0) ;;
  3) fail "$full" ;;
  *) fail "安装未完成。如果该软件正在运行，请先关闭它再重试。Setup didn't finish. If the application is running, close it and try again." ;;
esac
exit 0
