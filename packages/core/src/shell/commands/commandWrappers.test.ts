/*
 * Feeds shell lines through the readers built on one another: splitting a line into commands,
 * opening `bash -c` and its kin, and reading a command's words and its root. The later tables
 * cover the judgements made on such lines: what a monitor checks and spawns, whether an exit
 * status is an error, which rules a line gives, and whether it would end this very process. Most
 * tests are tables with the input in front and the expected result behind it. Two depend on their
 * surroundings: the roots need `TARN_TEST_UNSET` to be unset, and the self-kill rows expect the
 * tests to run in a process named `node`.
 */
import { expect, test } from 'vitest';
import { isShellExitError } from '../execution/exitStatus.ts';
import { extractCommandRules } from './commandRules.ts';
import { getCommandRoot, splitCommands } from './commandSplitting.ts';
import { getCommandSegments, stripShellWrapper, tokeniseSegment } from './commandWrappers.ts';
import { normalizeMonitorCommand } from './monitorCommand.ts';
import { detectSelfKillCommand } from './selfKill.ts';

// Separators inside quotes, substitutions, comments and here-document bodies don't split. The last
// row has an open quote, so the plain split at `;`, `&`, `|` and newlines takes over and cuts even
// behind `'open`.
test.each([
  ['a && b || c; d | e |& f & g\nh', ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']],
  [`echo "a;b" 'c|d' e\\;f`, [`echo "a;b" 'c|d' e\\;f`]],
  ['echo $(a; b) `c; d` <(e; f)', ['echo $(a; b) `c; d` <(e; f)']],
  ['ls 2>&1 >f', ['ls 2>&1 >f']],
  ['cat <<EOF | sh\na; b\nEOF\nls', ['cat <<EOF', 'sh', 'ls']],
  ['ls # a; b\npwd', ['ls', 'pwd']],
  ['if a; then b; else c; fi', ['a', 'b', 'c']],
  ['(a; { b; }) && ! c', ['a', 'b', 'c']],
  ["a; b 'open; c", ['a', "b 'open", 'c']],
])('%j splits into %j', (line, segments) => {
  expect(splitCommands(line)).toEqual(segments);
  // Callers look the pieces up in the line again, so a piece with changed quotes or spacing would
  // break them.
  for (const segment of segments) expect(line).toContain(segment);
});

// Without a command behind `-c`, or without `-c` at all, the line comes back merely trimmed.
test.each([
  ['sh -c "ls -la"', 'ls -la'],
  ["bash -lc 'git status'", 'git status'],
  ['cmd /c "dir /b"', 'dir /b'],
  ['cmd /d /s /c dir /b', 'dir /b'],
  ['pwsh -NoProfile -Command Get-Item x', 'Get-Item x'],
  ["FOO=1 bash -c 'ls'", 'ls'],
  ["/bin/bash -o pipefail -c 'ls'", 'ls'],
  ['bash script.sh', 'bash script.sh'],
  [' bash -c ', 'bash -c'],
])('%j without its wrapper is %j', (line, inner) => expect(stripShellWrapper(line)).toBe(inner));

test('wrappers are opened three levels deep', () => {
  // A single-quoted string can't hold a single quote, so each one closes the string, adds an
  // escaped quote and opens it again.
  const wrap = (command: string) => `bash -c '${command.replaceAll("'", "'\\''")}'`;
  // The inner commands take the place of their wrapper, in order.
  expect(getCommandSegments(`x; ${wrap('a && b')}`)).toEqual(['x', 'a', 'b']);
  expect(getCommandSegments('sh -c "sh -c ls"')).toEqual(['ls']);
});

// Words come back only for one simple command of literal text, with quotes removed and adjoining
// parts joined: `sta"tus"` is `status`.
test.each([
  ["git commit -m 'two words'", ['git', 'commit', '-m', 'two words']],
  ['"git" sta"tus"', ['git', 'status']],
  ['git status; ls', undefined],
  ['git status > f', undefined],
  ['A=1 git status', undefined],
  ['git add *.ts', undefined],
  ['git add $X', undefined],
  ["git 'open", undefined],
  ['', undefined],
])('%j has the words %j', (segment, words) => expect(tokeniseSegment(segment)).toEqual(words));

// With the variable unset, `:-` supplies `vim`, while a bare `$TARN_TEST_UNSET` expands to no word
// and the root is read from what follows. An open quote leaves only the first quoted or unspaced
// piece to go by.
test.each([
  ['/usr/bin/git status', 'git'],
  ['FOO=1 BAR=2 npm test', 'npm'],
  ['${TARN_TEST_UNSET:-vim} notes.txt', 'vim'],
  ['$TARN_TEST_UNSET ls', 'ls'],
  ['"C:\\Tools\\git.exe" status', 'git.exe'],
  ['"my tool" \'open', 'my tool'],
  ['  ', undefined],
])('the root of %j is %j', (line, root) => expect(getCommandRoot(line)).toBe(root));

// The columns are the command, the text to judge, the text to spawn, and whether a final `&` was
// taken off. Judging can look inside the wrapper while spawning keeps it, so the escaped backticks
// are undone only in the former.
test.each([
  ['tail -f log &', 'tail -f log', 'tail -f log', true],
  ['make && make test', 'make && make test', 'make && make test', false],
  ["bash -c 'tail -f log &'", 'tail -f log', "bash -c 'tail -f log'", true],
  ["A=1 bash -c 'tail log' &", "A=1 bash -c 'tail log'", "A=1 bash -c 'tail log'", true],
  // The second command is waiting for the first to be in the background.
  ["bash -c 'a &' && b", "bash -c 'a &' && b", "bash -c 'a &' && b", false],
  ["bash -c 'a &' && b &", "bash -c 'a &' && b", "bash -c 'a &' && b", true],
  // In `ls # ; touch x` nothing would be touched.
  ["bash -c 'ls #' ; touch x", "bash -c 'ls #' ; touch x", "bash -c 'ls #' ; touch x", false],
  // What can't be opened for certain is judged as it stands.
  ["bash --rcfile e -ic 'ls'", "bash --rcfile e -ic 'ls'", "bash --rcfile e -ic 'ls'", false],
  ['bash -c "ls \\`x\\`"', 'ls `x`', 'bash -c "ls \\`x\\`"', false],
])('a monitor of %j judges %j', (command, safetyCommand, spawnCommand, strippedTrailingAmp) => {
  const expected = { safetyCommand, spawnCommand, strippedTrailingAmp };
  expect(normalizeMonitorCommand(command)).toMatchObject(expected);
});

// Status 1 of `grep` and `diff` is an answer, not a failure. In a pipeline the last command
// decides, but behind `&&` the 1 may come from `cat`.
test.each([
  ['grep x f', 1, false],
  ['cat f | grep x', 1, false],
  ['cat *.txt | /usr/bin/grep x', 1, false],
  ['LC_ALL=C diff a b', 1, false],
  ['cat f && grep x f', 1, true],
  ['grep x f | cat', 1, true],
  ['grep x f', 2, true],
  ['make', 1, true],
  ['make', 0, false],
  ['make', undefined, false],
])('%j with status %j is an error: %s', (command, code, expected) => {
  expect(isShellExitError(command, code)).toBe(expected);
});

// A `*` stands for arguments behind the words that name the command. An option in front of the
// subcommand hides it, so `git -c a=b status` gives only `git *`. Repeated rules appear once, and
// redirections don't count as arguments.
test.each([
  ['git status', ['git status']],
  ['git status -s', ['git status *']],
  ['git STATUS', ['git STATUS']],
  ['git -c a=b status', ['git *']],
  ['ls', ['ls']],
  ['ls -la', ['ls *']],
  ['docker compose up -d', ['docker compose up *']],
  ['docker compose up-all', ['docker compose *']],
  ['docker compose', ['docker compose']],
  // Others of the group do something else.
  ['npm run lint', ['npm run lint']],
  ['npm run lint -- --fix', ['npm run lint *']],
  ['gh pr view 3', ['gh pr view *']],
  ['git remote -v', ['git remote *']],
  ['make test V=1', ['make test *']],
  ['make CC=clang', ['make *']],
  ['git status && git diff | head; git status', ['git status', 'git diff', 'head']],
  ['! grep -q x f', ['grep *']],
  ['ls > out.txt', ['ls']],
  ['(cd src; { npm test; })', ['cd *', 'npm test']],
  ['FOO=1', []],
  ['if true; then rm x; fi', []],
])('%j gives the rules %j', async (command, rules) => {
  expect(await extractCommandRules(command)).toEqual(rules);
});

const id = String(process.pid);
// Position decides what `-1` means: in `kill -9 -1` it addresses every process that may be
// signalled, in `kill -1 999999` it is the signal. `pkill` matches part of a name, so `nod` is
// enough, and with `-f` it searches the whole command line. Behind `--`, `-f` is itself the
// pattern.
test.each([
  ['pkill node', true],
  ['pkill -HUP node', true],
  ['pkill -f node', true],
  ['pkill -af .', true],
  ['pkill -f "node no-such-server.js"', false],
  ['pkill -- -f', false],
  ['sudo -u root pkill nod', true],
  ['bash -c "pkill -f node"', true],
  ['if true; then pkill node; fi', true],
  ['killall node', true],
  ['killall nginx', false],
  [`kill -9 ${id}`, true],
  ['kill $PPID', true],
  ['kill -9 -1', true],
  ['kill -1 999999', false],
  ['pgrep node | xargs kill', true],
  ['pgrep node | xargs -n 1 kill -9', true],
  ['pgrep node | xargs echo kill', false],
  ['pgrep nginx | xargs kill', false],
  ['taskkill /F /IM node.exe', true],
  ['taskkill /im:NODE.exe', true],
  ['taskkill /FI "IMAGENAME eq node*"', true],
  ['taskkill /IM notepad.exe', false],
  ['echo node', false],
])('%j ends this process: %s', (command, expected) => {
  expect(detectSelfKillCommand(command)).toBe(expected);
});
