/*
 * Feeds shell lines to the extraction with `/p` as the working folder and compares short
 * descriptions such as `read d/k?` with the expected ones. `describeOperations` joins a whole
 * result into one string, so the big table pins the order and the repeats of operations too. Two
 * tests walk through `READING_COMMANDS` and therefore grow with it: a command added there has to
 * show the file it is given. The others cover here-documents, whose text must not swallow the
 * commands behind it, and the time spent on input that nests or doubles.
 */
import { homedir } from 'node:os';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { expect, test } from 'vitest';
import { READING_COMMANDS } from '../../shell/commands/commandSafetyTables.ts';
import { extractShellOperationsAcrossCommand } from './extract.ts';

/** `read_file a`, with a question mark when the folder can't be known. */
function describeOperations(command: string): string {
  // Operations marked `gitReading` are left out, so an expected text says nothing about them.
  return extractShellOperationsAcrossCommand(command, '/p')
    .filter(({ gitReading }) => !gitReading)
    .map(({ virtualTool, filePath, domain, pathMayDependOnCwd }) => {
      // `/p` becomes `.` and `/p/d/k` becomes `d/k`, while a path elsewhere, such as `/etc/x`,
      // stays whole.
      const path = filePath === '/p' ? '.' : filePath?.replace(/^\/p\//, '');
      // A domain wins over a path, so a fetch is shown by its host. The home folder is shortened
      // to keep the expectations the same on each machine.
      const subject = domain ?? path?.replace(homedir(), '~');
      return `${NAMES[virtualTool]} ${subject}${pathMayDependOnCwd ? '?' : ''}`;
    })
    .join(', ');
}

/**
 * Has to cover each `virtualTool` that a tested line can give, or the description begins with
 * `undefined`.
 */
const NAMES = {
  read_file: 'read',
  list_directory: 'list',
  edit: 'edit',
  write_file: 'write',
  web_fetch: 'fetch',
};

// Several paths for one word mean that the place is one of them: after `cd d && true; cat k` the
// `cd` may have failed, so both `d/k` and `k` are expected. In `$X cat k` the file `k` appears
// twice, once as an argument of the unknown program and once as the file of `cat`. An empty
// expectation means that no operation is left after the filter.
test.each([
  ['grep -rn key secrets/', 'list secrets/'],
  ['grep key secrets/', 'read secrets/'],
  ['grep -r -e TODO src', 'list src'],
  ['grep -e TODO a.txt b.txt', 'read a.txt, read b.txt'],
  ["grep '' -n a.txt", 'read a.txt'],
  ['rg -n key', 'list .'],
  [
    'cp --reflink a .tarn/settings.json',
    'read a, write .tarn/settings.json, write .tarn/settings.json/a',
  ],
  ['cp -vt d a b', 'read a, read b, write d/a, write d/b'],
  ['cp a', 'read a'],
  ['curl file:///p/a', 'read a'],
  ['install a', ''],
  ['mv old new', 'edit old, write new, write new/old, read old'],
  ['scp a host:b', 'read a'],
  ['sed -i.bak s/a/b/ f.txt', 'edit f.txt'],
  ['sed -ie s/a/b/ f.txt', 'edit f.txt'],
  ['sed -s -n -e p f.txt', 'read f.txt'],
  ['sed p -- -i f.txt', 'read -i, read f.txt'],
  ['perl -0pi.bak -e s/a/b/ f.txt', 'edit f.txt'],
  ['gawk -i inplace 1 f.txt', 'edit f.txt'],
  ['gsed -n p f.txt', 'read f.txt'],
  ['vi -c wq f.txt', 'read f.txt, edit f.txt'],
  ['perl -MList::Util -lne print f.txt', 'read f.txt'],
  ['sed --expression=p f.txt', 'read f.txt'],
  ['curl -o out.txt https://h/x', 'write out.txt, fetch h'],
  ['curl -O https://h/x', 'write x, fetch h'],
  ['curl -sSf h.example/x -d @k', 'read k, fetch h.example'],
  ['wget --no-check-certificate https://h/x', 'write x, fetch h'],
  ['dd if=a of=b', 'read a, write b'],
  ['chmod +x run.sh', 'edit run.sh'],
  ['cat < a > b 2>&1 2>/dev/null', 'read a, write b'],
  ['cat -- -x', 'read -x'],
  ["cat 'a b' a\\ c", 'read a b, read a c'],
  ["jq -n --rawfile a k '$a' l", 'read k, read l'],
  ['git show HEAD:k', 'read k'],
  ['git log -c k', 'read k'],
  ['git log --stat -Supper', ''],
  ['git log -U0', 'read .'],
  ['git log -zp', 'read .'],
  ['git log --check', 'read .'],
  ['git show --stat --unified=3', 'read .'],
  ['git show --no-patch --binary', 'read .'],
  ['git range-diff a...b', 'read a...b'],
  ['cd d && gh pr diff 7', 'read d'],
  ['cd d && npm pkg get --json', 'read d/package.json'],
  ['npm run --silent', 'read package.json'],
  ['npm run test', ''],
  ['git -C d --no-pager diff --no-index /dev/null k', 'read d/k'],
  ['git -C "$D" diff k', 'read k?'],
  ['cat ~+/k ~-/k ~x/k', 'read k, read */k?'],
  // Wrappers and clauses.
  ['sudo -u x timeout 5 cat k', 'read k'],
  ["bash -lc 'cd d && cat k'", 'read d/k'],
  ['/bin/cat k; eval "cat $HOME/k"', 'read k, read ~/k'],
  ['env -C d cat k', 'read k?'],
  ['ls | xargs cat', 'list ., read *?'],
  ['find . -name x -execdir rm {} ;', 'list ., edit *?'],
  ['find src -exec cat + k \\;', 'list src, read +, read k'],
  ['find src -exec cat /etc/x {} +', 'list src, read /etc/x, read *?'],
  // Folders.
  ['cd d && cat k && cat l', 'read d/k, read d/l'],
  ['(cd d); cat k', 'read d/k, read k'],
  ['cd d && true; cat k', 'read d/k, read k'],
  ['cd "$D"; cat k /k', 'read k?, read /k'],
  ['cd - && cat k', 'read k?'],
  ['popd; cat k', 'read k?'],
  ['pushd +1; cat k', 'read k?'],
  ['cd -- /tmp && cat k', 'read /tmp/k'],
  ['cd && cat k', 'read ~/k'],
  ['cat d/../k', 'read d/../k'],
  ['for i in 1 2; do cat k; cd d; done', 'read k?'],
  ['command cd d && cat k', 'read d/k'],
  ['eval "cd d"; cat k', 'read k?'],
  // Words that only the shell can work out.
  ['$X cat k', 'read cat, read k, read k'],
  ['cat $(echo k)', 'read *?'],
  ['cat "d/$X"', 'read d/*?'],
  ['cat $PWD/k ~/k', 'read k, read ~/k'],
  ['cat {d/k,l}', 'read d/k, read l'],
  ['for f in k d/*; do cat "$f"; done', 'read k, read d/*'],
  ['for f in k; do read f; cat "$f"; done', 'read *?, read k'],
  // Substitutions.
  ['git log "$(cat k)" `cat l`', 'read k, read l'],
  ['echo ${X:-$(cat k)} $((1 + $(cat l)))', 'read k, read l'],
  ['echo $( (cat k); true)', 'read k'],
  ['diff <(cat k) l', 'read k, read l'],
  ['echo `echo \\`cat k\\``', 'read k'],
  ['echo ${ cat k; }', 'read k'],
  ['for f in k l; do echo "$f $(cat $f)"; done', 'read k, read l'],
  ['for f in k; do echo "$(f=l; cat $f)"; done', 'read l'],
  ["for f in k; do echo $(bash -c 'cat $f'); done", 'read *?'],
  ["git blame -L '/^a/,/^}/' k", 'read k'],
  ['gzip -dc k', 'read k'],
  ['unzip -p k', 'read k'],
  ['openssl x509 -in k -text', 'read k'],
  ['bash -n k', 'read k'],
])('%s -> %s', (command, operations) => {
  // This compares the whole text, so an additional operation fails a row just as a missing one
  // does.
  expect(describeOperations(command)).toBe(operations);
});

// A new entry of `READING_COMMANDS` must either report `k` as read or listed, or be added to
// `others` on purpose.
test('whatever shows a file unasked is known', () => {
  const others =
    ': [ apt arch awk basename bash break bunzip2 bzip2 cal cargo cd command continue crontab dash date df dirname dirs dmesg docker dpkg echo egrep env exit expr false fd fdfind fgrep find free getconf getent gh git go grep groups gunzip gzip history hostname id ifconfig ip jobs journalctl jq kill killall kubectl last locale lsblk lscpu lsof lspci lsusb man mount netstat npm nproc openssl pgrep pidof pip pip3 pkg-config pkill popd printenv printf ps pstree pushd pwd read readlink realpath rg sed seq set sh sleep ss systemctl tar tee test top tput tr true tty ulimit umask uname unxz unzip uptime vmstat w wait whereis which who whoami xargs xz zgrep zsh';
  const names = [...READING_COMMANDS.keys()].filter(name => !others.split(' ').includes(name));
  // Names the commands that fail instead of counting them, so the comparison with an empty list
  // prints the culprits.
  const unknown = names.filter(name => !/(?:read|list) k/.test(describeOperations(`${name} k`)));
  expect(unknown).toEqual([]);
});

test('no option without a value hides a file', () => {
  // Letters without a colon behind them are options that take no value: of `ab:c`, `a` and `c` are
  // tried. If the extraction took one of them for an option with a value, it would skip `k` as
  // that value. Commands that don't read `k` even without options are passed over, as there is
  // nothing to hide.
  const hidden = [...READING_COMMANDS].flatMap(([name, { short = '' }]) =>
    // These two show names only.
    name === 'ls' || name === 'du' || !describeOperations(`${name} k`).includes('read k')
      ? []
      : [...short.matchAll(/(\w)(?!:)/g)]
          .map(([, letter]) => `${name} -${letter} k`)
          .filter(command => !describeOperations(command).includes('read k')),
  );
  expect(hidden).toEqual([]);
  // The width behind `-w` is optional and must be attached, so the next word is still a file.
  expect(describeOperations('od -w k')).toBe('read k');
});

// Each text is followed by `cat k` and a line `X`. If a `<<X` that is only text were taken for a
// here-document, that last line would close it and `cat k` would vanish into its body. `cat l`
// stands where it is mere text and must not be reported.
test.each([
  'cat <<X\ncat l\nX',
  "cat <<'E F'\n$(cat l)\nE F",
  'cat <<-X\n\tcat l\n\tX',
  'cat <<X <<Y\ncat l\nX\ncat l\nY',
  // No here-documents.
  'echo "<<X"',
  '# <<X',
  'echo $((a<<b))',
  '((a<<b))',
  'cat <<<w',
  'echo "\n<<X"',
  'a\\ #"\n<<X"',
  'echo \\<<X\nX',
  // Its end never comes.
  'cat <<Z',
  "git commit -m \"$(cat <<'X'\nIt isn't; cat l\nX\n)\"",
  'echo "$(case x in x) echo ";\n<<X" ;; esac)"',
])('what follows %j is read', first => {
  // Splitting makes the checks below compare whole entries, so `read k?` would not pass for `read
  // k`.
  const operations = describeOperations(`${first}\ncat k\nX\n`).split(', ');
  expect(operations).toContain('read k');
  expect(operations).not.toContain('read l');
});

// With an unquoted end word the shell still substitutes in the body, and quotes there are plain
// characters. The second text has no closing line, and its substitution counts all the same.
test.each(["cat <<X\nIt's $(cat k)\nX", "cat <<X\necho '$(cat k)'"])(
  '%j runs what it substitutes',
  line => {
    expect(describeOperations(line)).toContain('read k');
  },
);

test('lines nested without end are read in no time', () => {
  // Each piece opens something that is never closed, 500 times over, which is far deeper than the
  // extraction follows.
  for (const piece of ['$((', '$(', '`', '"${', '((', 'a=(', '$(cat <<X\n', '<(', 'find -exec ']) {
    const start = getCpuTime();
    // The result is dropped, since only the time and a normal return matter here.
    extractShellOperationsAcrossCommand(piece.repeat(500), '/p');
    expect(getCpuTime() - start, piece).toBeLessThan(5_000);
  }
  // Each doubles what the variable holds.
  const start = getCpuTime();
  // After ten rounds `a` would hold 1024 letters and after a hundred 2^100, so this can't finish
  // unless the stored value is kept bounded.
  extractShellOperationsAcrossCommand(`a=x; ${'a=$a$a; '.repeat(100)}cat $a`, '/p');
  expect(getCpuTime() - start).toBeLessThan(5_000);
});
