/** What `bash` makes of a line that only reads must only read as well, word for word. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { classifyShellCommandSafety } from './commandSafety.ts';

const SETTINGS = [
  'x=a',
  'x=5',
  'x=-o',
  "x='a b'",
  "x='1 rm'",
  'x=*',
  'x=',
  'x=$(seq 3)',
  'x=$(git branch --show-current)',
  'x=$(git rev-parse HEAD)',
  'false && x=1',
  'true || for x in a; do :; done',
  'for x in a b; do :; done',
  'read x <<< -o',
  'cd sub',
  'cat {PATH}< a.txt',
];
const USES = [
  'sort $x',
  'sort "$x"',
  'sort -k $x -- -o f',
  'sort -k$x -- -o f',
  'sort *',
  'find . $x',
  'find $x*',
  'find "$x"-delete',
  'find . -name $x',
  'uniq $x',
  'uniq -f $x a.txt b.txt',
  'tree $x',
  'git log $x',
  'git log $x..HEAD',
  'git branch --contains $x new',
  'git config core.{pager,$x}',
  'git config core.{pager,x}',
  'xargs -n $x',
  'xargs -d $x : rm',
  'tar $x xf -t',
  'awk -v *',
  'awk -F$x 1 sub/*',
  'date $x',
  'for y in $x b; do sort $y; done',
  'y=$x; sort $y',
];
const PROGRAMS = 'awk date find git sort tar tree uniq xargs';

/** Functions take the place of the programs, and note their words. Branches may have such a name. */
const RUN_ALL = `
seq() { printf '%s\\n' 1 2 3; }
note() { { printf '%s\\0' "$index" "$PATH" "$@"; printf '\\1\\0'; } >&9; }
for name in ${PROGRAMS}; do eval "$name() { note $name \\"\\$@\\"; answer \\"\\$@\\"; }"; done
answer() { case "$1" in branch) echo --output=f ;; rev-parse) echo 1a2b ;; esac; }
index=0
while IFS= read -r -d '' line <&8; do
  ( eval "$line" ) </dev/null >/dev/null 2>&1
  index=$((index + 1))
done 8<&0 9>&1`;

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-words-'));
  mkdirSync(join(folder, 'sub'));
  for (const name of ['a.txt', 'b.txt', 'sub/-o']) writeFileSync(join(folder, name), '');
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const PATIENCE = { timeout: 60_000 };

test.skipIf(process.platform === 'win32')('words stay what they seem', PATIENCE, async () => {
  const isReading = async (line: string) =>
    (await classifyShellCommandSafety(line, folder)) === 'read-only';
  const lines: string[] = [];
  const candidates = USES.flatMap(use => [
    ...SETTINGS.map(setting => `${setting}; ${use}`),
    // Still empty when it is used.
    `${use}; x=a`,
  ]);
  for (const line of candidates) {
    if (await isReading(line)) lines.push(line);
  }
  expect(lines).toContain('x=a; sort "$x"');

  // With a socket as its input, it may take itself for a remote shell, and read the user's own settings.
  const { stdout } = spawnSync('bash', ['--norc', '-c', RUN_ALL], {
    cwd: folder,
    input: lines.map(line => `${line}\0`).join(''),
    encoding: 'utf8',
  });
  const calls = stdout.split('\0\x01\0').slice(0, -1);
  expect(calls.length).toBeGreaterThan(lines.length / 2);
  for (const call of new Set(calls)) {
    const [index, path, ...words] = call.split('\0');
    const line = lines[Number(index)];
    expect(path, line).toBe(process.env['PATH']);
    const quoted = words.map(word => `'${word.replaceAll("'", "'\\''")}'`).join(' ');
    expect(await isReading(quoted), `${line} runs ${quoted}`).toBe(true);
  }
});
