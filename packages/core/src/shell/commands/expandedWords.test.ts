/** What `bash` makes of a line that only reads must only read as well, word for word. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { readLineSteps } from '../lines/lineSteps.ts';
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
  folder = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-words-')));
  mkdirSync(join(folder, 'sub'));
  for (const name of ['a.txt', 'b.txt', 'sub/-o']) writeFileSync(join(folder, name), '');
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const PATIENCE = { timeout: 60_000 };

async function isReading(line: string): Promise<boolean> {
  return (await classifyShellCommandSafety(line, folder)) === 'read-only';
}

test.skipIf(process.platform === 'win32')('words stay what they seem', PATIENCE, async () => {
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

const MOVES = ['cd sub', 'cd sub && [[ a ]]'];
const FRAMES = [
  (inner: string) => inner,
  (inner: string) => `! ${inner}`,
  (inner: string) => `{ ${inner}; }`,
  (inner: string) => `if false; then ${inner}; fi`,
  (inner: string) => `case a in b) ${inner} esac`,
];

test.skipIf(process.platform === 'win32')('folders are where they seem', PATIENCE, async () => {
  const candidates = ['true &&', 'true ||', 'false ||', 'true |'].flatMap(first =>
    MOVES.flatMap(move => FRAMES.map(frame => `${frame(`${first} ${move}`)} && pwd`)),
  );
  const lines: string[] = [];
  for (const line of candidates) if (await isReading(line)) lines.push(line);
  expect(lines).toContain('true && cd sub && pwd');

  const run = 'while IFS= read -r -d "" line; do (eval "$line") </dev/null; echo; done 2>/dev/null';
  const { stdout } = spawnSync('bash', ['--norc', '-c', run], {
    cwd: folder,
    input: lines.map(line => `${line}\0`).join(''),
    encoding: 'utf8',
  });
  const shown = stdout.split('\n');
  let index = 0;
  for (const line of lines) {
    const steps = [...readLineSteps(line, { folders: [folder], isUnknown: false })];
    const { folders, isUnknown } = steps.at(-1)!.place;
    for (; shown[index]; index++) if (!isUnknown) expect(folders, line).toContain(shown[index]);
    index++;
  }
  expect(index).toBe(shown.length - 1);
});
