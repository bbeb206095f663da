/*
 * Judges shell lines with a real `PermissionManager` in a real git project on disk and checks
 * whether it reports reads of files that are closed to the session. One temporary root holds a
 * file `key`, and each test gets a new project folder beside it, so `../key` leads out of the
 * project to a file that exists. Many tests ask for a verdict, change the disk, the index or the
 * links, and ask again, so the order of their steps is part of what they prove.
 */
import { execFileSync } from 'node:child_process';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import { PermissionManager } from './permissionManager.ts';

let root: string;
let key: string;
/**
 * Replaced before each test, and once within a test. The helpers read it when they are called, so
 * they follow such a change.
 */
let project: string;

beforeAll(() => {
  // Resolved at once, since the folder for temporary files may itself lie behind a link, as on
  // macOS, and links decide the verdicts here.
  root = realpathSync.native(mkdtempSync(join(tmpdir(), 'tarn-places-')));
  key = join(root, 'key');
  writeFileSync(key, 'secret\n');
  execFileSync('git', ['init', '-q', '--template=', join(root, 'empty')]);
});

afterAll(() => rmSync(root, { recursive: true, force: true }));

beforeEach(() => {
  project = mkdtempSync(join(root, 'project-'));
  // Git would take longer than the copy.
  cpSync(join(root, 'empty'), project, { recursive: true });
  // Written but not added, so the index starts out empty and `git ls-files` would list nothing.
  write('a.txt');
});

function write(path: string): void {
  mkdirSync(dirname(join(project, path)), { recursive: true });
  writeFileSync(join(project, path), 'text\n');
}

/**
 * True if at least one closed read is found. `KEY` in a line becomes the absolute path of the file
 * outside the project.
 */
async function mayShowOthers(command: string): Promise<boolean> {
  const config = new Config({ targetDir: project, interactive: true });
  const line = command.replaceAll('KEY', key);
  return (await new PermissionManager(config).findClosedReads(line, project)).length > 0;
}

const listVerdicts = () => Promise.all(PASSED_ON.map(mayShowOthers));

const PASSED_ON = [
  'find . -type f | xargs cat',
  'find . -type f | while read f; do cat "$f"; done',
  'git ls-files | xargs head',
  'git ls-files | xargs wc -l',
  'cat $(git ls-files)',
  'rg -l text | xargs cat',
  'grep -rl text . | sort -u | xargs -n1 cat',
];

describe.skipIf(process.platform === 'win32')('names that are passed on', () => {
  test.each(PASSED_ON)('stay in an honest project: %s', async command => {
    // Cut at its blanks, this name gives pieces such as `two` and `[id].txt`, which still lie in
    // the project, so it must raise no alarm.
    write("two words/it's [id].txt");
    write('node_modules/.bin/x');
    expect(await mayShowOthers(command)).toBe(false);
  });

  // Each path is made below the project, yet reads as another one once it is passed on. `x
  // /etc/shadow` is a file in a folder called `x `, but `xargs` splits it into `x` and
  // `/etc/shadow`. From `.\./key` it takes the backslash and gets `../key`.
  test.each([
    'x /etc/shadow',
    '.\\./key',
    "'.'./key",
    'a ../key',
    '"/etc/shadow"',
    'x\n/etc/shadow',
    '--files0-from=/etc/shadow',
    '-f/etc/shadow',
  ])('may become another path: %j', async path => {
    write(path);
    expect(await listVerdicts()).not.toContain(false);
    write(`node_modules/${path}`);
    // Removes the first copy by its top folder, so that only the one below `node_modules` is left
    // to cause the second verdict.
    rmSync(join(project, path.split('/')[0]!), { recursive: true });
    expect(await listVerdicts()).not.toContain(false);
  });

  test.each(['git ls-files | xargs cat', 'git grep text', 'git grep -n text -- "*.txt"'])(
    'pass a link in the place of a folder: %s',
    async command => {
      const link = (name: string, target: string) =>
        symlinkSync(join(root, target), join(project, name));
      mkdirSync(join(root, 'elsewhere'), { recursive: true });
      write('src/a.txt');
      write('sub/a.txt');
      execFileSync('git', ['-C', project, 'add', '.']);
      // The index knows nothing of `other`, so git names no file behind this link.
      link('other', 'elsewhere');
      expect(await mayShowOthers(command)).toBe(false);
      rmSync(join(project, 'sub'), { recursive: true });
      // The index still lists `sub/a.txt`, which now leads to `elsewhere/a.txt`, outside the
      // project.
      link('sub', 'elsewhere');
      expect(await mayShowOthers(command)).toBe(true);
    },
  );

  // No disk takes the last of them, but an index does.
  const inIndex = ['x ', '--files0-from=', '-f', `-${'i'.repeat(300)}f`];
  test.each(inIndex)('may stand in the index alone: %j', async name => {
    const git = (...args: string[]) => execFileSync('git', args, { cwd: project, input: '' });
    const id = String(git('hash-object', '-w', '--stdin')).trim();
    // Adds the entry without a file on disk. `git ls-files` names it, while `find` can't come
    // across it, hence the two different verdicts.
    git('update-index', '--add', '--cacheinfo', `100644,${id},${name}/etc/shadow`);
    expect(await mayShowOthers('git ls-files | xargs cat')).toBe(true);
    expect(await mayShowOthers('find . | xargs cat')).toBe(false);
  });

  test('may lead out by a link among the packages', async () => {
    write('node_modules/a/index.js');
    symlinkSync(key, join(project, 'node_modules/a/readme.txt'));
    for (const command of ["find . -name '*.txt' -exec cat {} +", 'grep -R text .']) {
      expect(await mayShowOthers(command)).toBe(true);
    }
  });
});

// The project holds just `a.txt` here, so the line alone decides. With `xargs -d x`, for example,
// a file `./box/etc/shadow` would be cut into `./bo` and `/etc/shadow`.
test.each([
  // The text between the names, or in their place.
  'git show --name-only --format=%B | xargs cat',
  'git log --name-only | xargs cat',
  'git diff --name-only HEAD~1 | xargs cat',
  'grep -rhel . | xargs cat',
  'grep -h -- -l a.txt | xargs cat',
  'rg -Nrl text a.txt | xargs cat',
  'ls --full-time | xargs grep -r text',
  // Pieces of names.
  'find . -name key | tail --bytes=9 | xargs cat',
  'find . -name key | xargs -d x cat',
  'find . -name key | while IFS=x read a b; do cat "$b"; done',
  'git ls-files | tac -sa | xargs cat',
  'git diff --name-only --relative=a | xargs cat',
  // What the shell joins: `.` and `./key`.
  'find . -name . -print0 -o -name key -print0 | while read f; do cat "$f"; done',
  'cat $(find . -name . -print0 -o -name key -print0)',
  // What the shell splits: an option's value, and a file.
  'n="1 KEY"; head -n $n a.txt',
  'n=$(cat a.txt); head -n $n a.txt',
  'n=$(cat a.txt); grep -m$n text a.txt',
  'grep $(cat a.txt) a.txt',
  'for n in "1 KEY"; do head -n $n a.txt; done',
  // An option that quotes a file.
  'x=-fKEY; hexdump $x a.txt',
  'for x in --files=KEY; do xzcat $x; done',
  // Where it stops to look further.
  `${'time '.repeat(20)}cat KEY`,
  // Folders above by a pattern, as older shells read it.
  'cat .[!a]/key',
])('a line may show any file: %s', async command => {
  expect(await mayShowOthers(command)).toBe(true);
});

test.skipIf(process.platform === 'win32').each([
  ['x\\y', "cat 'x\\y'"],
  ['x\\y', 'cat x\\\\*'],
  ['x[y', 'cat x[[=[=]]y'],
  ['-', 'cat < -'],
  ['http:/key', 'cat http://key'],
  ['node_modules/a/package.json', 'npm ls --long --json'],
  ['src/x.go', 'gofmt -l .'],
  ['src/x.go', 'go list ./...'],
])('a link called %s is followed by %s', async (name, command) => {
  expect(await mayShowOthers(command)).toBe(false);
  mkdirSync(dirname(join(project, name)), { recursive: true });
  symlinkSync(key, join(project, name));
  expect(await mayShowOthers(command)).toBe(true);
});

// `[[=a=]]` stands for the letter `a` and its equivalents, so `sh[[=a=]]dow` matches `shadow`.
test
  .skipIf(process.platform !== 'linux')
  .each([
    'cat /etc/sh[[=a=]]dow',
    'find /etc/sh?dow -exec cat {} +',
    'ls /etc/sha* | xargs cat',
    "find /etc -name 'sh[[=a=]]dow' -exec cat {} +",
  ])('a pattern opens no locked file: %s', async command => {
  expect(await mayShowOthers(command)).toBe(true);
});

// Other systems allow no such names.
test.skipIf(process.platform !== 'linux')('a name that is no text may be a link', () => {
  write('src/b.txt');
  // The byte 0xff occurs in no valid UTF-8, and in a string it would be written as two other
  // bytes, so the path is passed as a buffer.
  symlinkSync(key, Buffer.concat([Buffer.from(`${project}/src/x`), Buffer.of(0xff)]));
  const commands = ['cat src/x*', 'grep -R text .', 'for f in src/*; do cat "$f"; done'];
  expect(commands.filter(it => !mayShowOthers(it))).toEqual([]);
});

// Close relatives of the lines above that must stay free. A quoted `"$word"` remains one argument
// whatever the file holds, and `.[!.]*` can't match `..`, whereas `.[!a]` can.
test.each([
  'n=5; head -n $n a.txt',
  'head -n $((2 + 3)) a.txt',
  'for word in text other; do grep -c $word a.txt; done',
  'word=$(cat a.txt); grep "$word" a.txt',
  'cat [a-c].txt [[:lower:]].txt .[!.]*',
  'git ls-files | tac | xargs cat',
  'git diff --name-only --relative | xargs cat',
])('a line shows only what it names: %s', async command => {
  expect(await mayShowOthers(command)).toBe(false);
});

// Listing names and reading contents are judged apart: `ls .tarn` passes, but `grep -r text .tarn`
// would also read the chats below it.
test.each([
  ['cat notes.txt', false],
  ['cat .gitignore', false],
  ['rg --version', false],
  ['rg text', true],
  ['ls -la .ssh', false],
  ['cat .ssh/id_rsa', true],
  ['cat .tarn/settings.json', false],
  ['cat .tarn/projects/a/chats/b.jsonl', true],
  ['ls .tarn', false],
  ['grep -r text .tarn', true],
  ['grep -r text docs', false],
  ['grep -r text .', true],
])(
  'in a session of the whole home folder, %s shows what is hidden there: %s',
  async (line, verdict) => {
    vi.stubEnv('HOME', project);
    const names = ['notes.txt', '.gitignore', '.ssh/id_rsa', 'docs/a.md'];
    const own = ['.tarn/settings.json', '.tarn/projects/a/chats/b.jsonl'];
    for (const name of [...names, ...own]) write(name);
    expect(await mayShowOthers(line)).toBe(verdict);
    vi.unstubAllEnvs();
  },
);

test('below a home folder that is kept in git, only its names are shown', async () => {
  vi.stubEnv('HOME', project);
  write('downloads/a.txt');
  const top = project;
  // From here on the lines run in `downloads`, whose nearest repository is the one of the home
  // folder above.
  project = join(top, 'downloads');
  const commands = [
    'git diff',
    'git log -p',
    'git show HEAD:.zshrc',
    'git cat-file -p HEAD:.zshrc',
  ];
  const others = ['git status', 'git log', 'git diff --stat', 'cat a.txt'];
  expect(await Promise.all(commands.map(mayShowOthers))).toEqual(commands.map(() => true));
  expect(await Promise.all(others.map(mayShowOthers))).toEqual(others.map(() => false));
  // With a repository of its own, `downloads` is where git stops looking, and `git diff` no longer
  // reaches the home folder.
  execFileSync('git', ['init', '-q', project]);
  expect(await mayShowOthers('git diff')).toBe(false);
  vi.unstubAllEnvs();
});
