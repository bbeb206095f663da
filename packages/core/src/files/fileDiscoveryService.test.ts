/*
 * Checks which paths the discovery service leaves out, with ignore files written into a fresh
 * temporary folder for each test. Real git is the measure for the git rules in the first test; the
 * other expectations are written by hand. The last three tests limit the CPU time for many paths,
 * nested wildcards and a huge rule file, and check the results as well.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { getCpuTime } from '@tarn-code/testkit/conditions/cpuTime';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { FileDiscoveryService } from './fileDiscoveryService.ts';

let root: string;
beforeEach(() => {
  root = realpathSync(mkdtempSync(path.join(tmpdir(), 'discovery-')));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), text);
  }
}

/**
 * Runs without global and system settings, so that an excludes file of whoever runs the test can't
 * change what git lists.
 */
function git(...args: string[]): string {
  return execFileSync('git', args, {
    cwd: root,
    encoding: 'utf8',
    env: { ...process.env, GIT_CONFIG_GLOBAL: '/dev/null', GIT_CONFIG_NOSYSTEM: '1' },
  });
}

test('leaves out the same files as git', () => {
  const files = [
    'a.log',
    'keep.log',
    'build/out.js',
    'build/keep.log',
    'src/build',
    'src/deep/a.log',
    'src/deep/important.log',
    'src/deep/only-here/x.txt',
    'only-here/x.txt',
    'src/gen/a/b.ts',
    'src/gen/keep.ts',
    'docs/a b.txt',
    'docs/#hash',
    'docs/!bang',
    'docs/[x]/plain.tmp',
    'docs/[x]/sub/plain.tmp',
    'docs/x/plain.tmp',
    'node_modules/p/index.js',
    'node_modules/p/.gitignore',
    'excluded.secret',
    'sub/excluded.secret',
  ];
  write(Object.fromEntries(files.map(file => [file, ''])));
  // Must come after the empty files, since one of them is node_modules/p/.gitignore. Its rule has
  // no effect: nothing below an ignored folder can be brought back. That is why the root file
  // ignores the contents of src/gen and not the folder itself, or keep.ts would be lost. The
  // brackets in docs/[x] are part of a real name, so its rules must not reach docs/x.
  write({
    '.gitignore':
      '\uFEFF# comment\n*.log\n!keep.log\nbuild/\nnode_modules\n/src/gen/*\n!/src/gen/keep.ts\n',
    'src/deep/.gitignore': '!important.log\r\n/only-here\r\n',
    'docs/.gitignore': '\\#hash\n\\!bang\na\\ b.txt\n',
    'docs/[x]/.gitignore': '*.tmp\n!sub/\n!sub/plain.tmp\n',
    'node_modules/p/.gitignore': '!index.js\n',
  });
  git('init', '--quiet');
  writeFileSync(path.join(root, '.git/info/exclude'), '*.secret\n!/sub/excluded.secret\n');

  const all = [...files, '.git/config', '.gitignore', 'src/deep/.gitignore', 'docs/.gitignore'];
  // With -z the names come unquoted, separated by NUL. Nothing was added to the index, so these
  // are the untracked files that no rule excludes; .git/config is never among them.
  const expected = new Set(git('ls-files', '-zco', '--exclude-standard').split('\0'));
  const service = new FileDiscoveryService(root);
  expect(service.filterFiles(all)).toEqual(all.filter(file => expected.has(file)));

  // The same rules count when only a part of the repository is looked at.
  const part = new FileDiscoveryService(path.join(root, 'src'));
  // Here build is a file, so a rule for folders spares it. The path ../a.log stays although a rule
  // fits its name, because it lies outside this service's root.
  expect(part.filterFiles(['build', 'deep/a.log', 'deep/important.log', '../a.log'])).toEqual([
    'build',
    'deep/important.log',
    '../a.log',
  ]);
});

test('knows files of its own, and sees that they changed', () => {
  write({ '.tarnignore': 'secret/\n', '.aiignore': '*.csv\n', '.gitignore': '*.log\n' });
  const service = new FileDiscoveryService(root, { customIgnoreFiles: ['.aiignore', '../x'] });
  const files = ['secret/a', 'b.csv', 'c.log', 'd'];
  expect(service.filterFiles(files)).toEqual(['d']);
  expect(service.filterFiles(files, { respectGitIgnore: false })).toEqual(['c.log', 'd']);
  expect(service.filterFiles(files, { respectTarnIgnore: false })).toEqual([
    'secret/a',
    'b.csv',
    'd',
  ]);
  expect(service.shouldIgnoreFile(`${path.join(root, 'secret')}/`)).toBe(true);

  // The same service must notice the new texts without clearCache. b.csv stays out, as .aiignore
  // is unchanged.
  write({ '.tarnignore': 'd\n', '.gitignore': '' });
  expect(service.filterFiles(files)).toEqual(['secret/a', 'c.log']);
});

test('many paths cost little each', () => {
  write({ '.gitignore': 'node_modules/\n*.log\ndist\n*.tmp\n/coverage\n**/cache/**\n' });
  const files = Array.from(
    { length: 50_000 },
    (_, i) => `pkg${i % 500}/src/dir${i % 7}/file${i}.ts`,
  );
  const start = getCpuTime();
  expect(new FileDiscoveryService(root).filterFiles(files)).toHaveLength(50_000);
  // Takes 0.4 s on an idle machine.
  expect(getCpuTime() - start).toBeLessThan(10_000);
});

test('rules made to keep the program busy for years are answered at once', () => {
  const deep = 'a/'.repeat(200);
  // A matcher that tried every way to spread twenty wildcards over 200 folders would hardly come
  // to an end. The plain rule for logs stands behind the long exception and wins, so c.log is left
  // out.
  write({
    '.gitignore': `${'a/**/'.repeat(20)}b\n!${'a/**/'.repeat(20)}*.log\n*.log\n**/x/**/y\n${'x'.repeat(100_000)}\n`,
    '.tarnignore': '**/a/**/a/**/a/**/*.key\n',
    [`${deep}file.ts`]: '',
  });
  const files = ['a/b', `${deep}file.ts`, `${deep}b`, `${deep}c.log`, `${deep}x.key`, 'x/z/y'];
  const start = getCpuTime();
  expect(new FileDiscoveryService(root).filterFiles(files)).toEqual(['a/b', `${deep}file.ts`]);
  expect(getCpuTime() - start).toBeLessThan(5_000);
});

test('a generated file of 200,000 rules is answered at once, and still by its last rule', () => {
  const kinds = [
    (i: number) => `out${i}/`,
    (i: number) => `/gen/file${i}.ts`,
    (i: number) => `*.part${i}`,
    (i: number) => `tmp${i}-*`,
    (i: number) => `/b*/dir${i}/*.o`,
    (i: number) => `!keep${i}`,
  ];
  const rules = Array.from({ length: 200_000 }, (_, i) => kinds[i % kinds.length]?.(i));
  write({ '.gitignore': `keep*\n${rules.join('\n')}\n!/gen/file1.ts\n` });
  // The remainder of a rule's number by 6 decides its kind: 0 gives out0/, but 1 gives
  // /gen/file1.ts, so there is no rule out1/. In the same way 5 brings keep5 back, while 6 gives
  // out6/ and keep6 stays ignored by the first rule.
  const ignored = ['out0/x', 'gen/file7.ts', 'x/a.part2', 'tmp3-x', 'b/dir4/x.o', 'keep6'];
  const kept = ['out1/x', 'gen/file1.ts', 'x/a.part3', 'tmp4-x', 'b/dir3/x.o', 'keep5'];
  const others = Array.from({ length: 5_000 }, (_, i) => `src/dir${i % 50}/file${i}.ts`);
  // Starts before the service exists, so that reading and preparing the rules counts too.
  const start = getCpuTime();
  const service = new FileDiscoveryService(root);
  expect(service.filterFiles([...ignored, ...kept, ...others])).toEqual([...kept, ...others]);
  expect(getCpuTime() - start).toBeLessThan(10_000);
});
