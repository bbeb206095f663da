import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, cpSync, existsSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { beforeEach, describe, expect, test } from 'vitest';
import { parseGitConfig } from './gitConfigFile.ts';
import { startGit } from './gitRunner.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';

test.each([
  ['[diff]\n\texternal = ./e', [['diff.external', './e']]],
  [
    '[a] b=1 ; x\n[c "D\\"E"] f',
    [
      ['a.b', '1'],
      ['c.d\\"e.f', ''],
    ],
  ],
  // A comment ends with its line, whatever stands there.
  ['# x \\\n[diff] external = ./e', [['diff.external', './e']]],
  ['[core] hooksPath = e#x', [['core.hookspath', 'e']]],
  ['[core]\n\tx = "a # b" c\\\n d \\"', [['core.x', 'a # b c d "']]],
  ['[core]\r\n\tx = 1\r\n', [['core.x', '1']]],
  ['[core]\nx = "open\n', undefined],
  ['9nonsense', undefined],
])('%j holds %j', (text, settings) => {
  const parsed = parseGitConfig(text)?.map(({ name, value }) => [name, value]);
  expect(parsed).toEqual(settings);
});

/** Each case shows first that git itself would start the program. */
describe.skipIf(process.platform === 'win32')('what git starts is found', () => {
  let home: TestHome;
  let trace: string;
  let program: string;
  const createRepository = usePreparedHome(({ git, write }) => {
    for (const text of ['one\n', 'two\n']) {
      write('a.txt', text);
      git('add', '.');
      git('commit', '--quiet', '-m', text);
    }
  });

  beforeEach(() => {
    home = createRepository();
    trace = join(home.home, 'ran');
    program = join(home.home, 'program.sh');
    home.write(program, `#!/bin/sh\ntouch "${trace}"\n`);
    chmodSync(program, 0o755);
  });

  const run = (folder: string, ...args: string[]) => {
    const env = { ...home.env, GIT_PAGER: 'cat', GIT_TERMINAL_PROMPT: '0' };
    try {
      execFileSync('git', args, { cwd: folder, env, stdio: 'ignore' });
    } catch {
      // Only what has run meanwhile counts.
    }
    return existsSync(trace);
  };

  test('in a submodule, also when no other file speaks of it', () => {
    const inner = join(home.project, 'inner');
    execFileSync('git', ['clone', '--quiet', home.project, inner], { env: home.env });
    home.git('add', 'inner');
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(false);
    for (const version of ['2', '4']) {
      home.git('update-index', '--index-version', version);
      execFileSync('git', ['-C', inner, 'config', 'core.fsmonitor', program]);
      expect(findRepositoryPrograms(home.project).readingFiles, `version ${version}`).toBe(true);
    }
    expect(run(home.project, 'status')).toBe(true);
  });

  test('where a submodule shows its own changes, and git started from here runs none of it', async () => {
    const inner = join(home.project, 'inner');
    execFileSync('git', ['clone', '--quiet', home.project, inner], { env: home.env });
    home.git('add', 'inner');
    home.git('commit', '--quiet', '-m', 'inner');
    home.git('-C', 'inner', 'reset', '--quiet', '--hard', 'HEAD~1');
    home.git('config', 'diff.submodule', 'diff');
    home.git('-C', 'inner', 'config', 'diff.external', program);
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(true);
    await startGit(home.project, ['diff', '--no-ext-diff', 'HEAD'], { env: home.env });
    expect(existsSync(trace)).toBe(false);
    expect(run(home.project, 'diff', '--no-ext-diff', 'HEAD')).toBe(true);
  });

  test('in a checked-in folder that looks like the inside of a repository', () => {
    const folder = join(home.project, 'docs');
    cpSync(join(home.project, '.git'), join(folder, ' store'), { recursive: true });
    home.write(join(folder, 'commondir'), ' store\n');
    symlinkSync('refs/heads/main', join(folder, 'HEAD'));
    home.write(join(folder, ' store/config'), `[diff "x"]\n\ttextconv = ${program}`);
    home.write(join(folder, ' store/info/attributes'), '* diff=x');
    expect(findRepositoryPrograms(folder).showingChanges).toBe(true);
    expect(findRepositoryPrograms(home.project).showingChanges).toBe(false);
    expect(run(folder, 'log', '-p')).toBe(true);
  });

  test('behind a folder that git finds broken', () => {
    cpSync(join(home.project, '.git'), home.project, { recursive: true });
    home.write('.git/HEAD', 'broken');
    home.write('config', `[diff]\n\texternal = ${program}`);
    expect(findRepositoryPrograms(home.project).showingChanges).toBe(true);
    expect(run(home.project, 'diff', 'HEAD~1', 'HEAD')).toBe(true);
  });

  test.each([
    ['remote.o.promisor=true', 'remote.o.uploadpack=PROGRAM'],
    ['remote.o.partialclonefilter=blob:none', 'remote.o.uploadpack=PROGRAM'],
  ])('in a repository that lacks objects: %s, %s', (...settings) => {
    const copy = join(home.home, 'copy');
    cpSync(home.project, copy, { recursive: true });
    const id = home.git('rev-parse', 'HEAD~1:a.txt').trim();
    rmSync(join(copy, '.git/objects', id.slice(0, 2), id.slice(2)));
    for (const setting of ['remote.o.url=../app', ...settings]) {
      const [name = '', value = ''] = setting.replace('PROGRAM', program).split('=');
      execFileSync('git', ['-C', copy, 'config', name, value]);
    }
    expect(findRepositoryPrograms(copy).fetchingObjects).toBe(true);
    expect(run(copy, 'show', 'HEAD~1:a.txt')).toBe(true);
  });

  test('what a partial clone lacks is fetched by no command that only reads', async () => {
    const copy = join(home.home, 'partial');
    cpSync(home.project, copy, { recursive: true });
    const id = home.git('rev-parse', 'HEAD~1:a.txt').trim();
    const object = join(copy, '.git/objects', id.slice(0, 2), id.slice(2));
    rmSync(object);
    const configure = (name: string, value: string) =>
      execFileSync('git', ['-C', copy, 'config', name, value]);
    configure('remote.o.url', home.project);
    configure('remote.o.promisor', 'true');
    expect(findRepositoryPrograms(copy).lacksObjects).toBe(true);
    const options = { env: home.env };
    await expect(startGit(copy, ['show', 'HEAD~1:a.txt'], options)).rejects.toThrow();
    // Plain git gets it at once.
    expect(() => run(copy, 'cat-file', '-e', id)).not.toThrow();
    expect(await startGit(copy, ['show', 'HEAD~1:a.txt'], options)).toBe('one\n');
  });

  /** Each case shows first that git itself would show the secret. */
  test.each<[string, string[], (secret: string) => unknown]>([
    ['a work tree elsewhere', ['diff'], () => home.git('config', 'core.worktree', home.home)],
    ...(
      [
        ['objects/info/alternates', 'log'],
        ['packed-refs', 'branch'],
        ['shallow', 'status'],
        ['info/grafts', 'show'],
        ['MERGE_HEAD', 'blame a.txt'],
      ] as const
    ).map(([name, command]): [string, string[], (secret: string) => unknown] => [
      `a link in the place of ${name}`,
      command.split(' '),
      secret => symlinkSync(secret, join(home.project, '.git', name)),
    ]),
    [
      'a link in a worktree',
      ['worktree', 'list', '--porcelain'],
      secret => {
        home.git('worktree', 'add', '--quiet', '../tree');
        rmSync(join(home.project, '.git/worktrees/tree/gitdir'));
        symlinkSync(secret, join(home.project, '.git/worktrees/tree/gitdir'));
      },
    ],
    [
      'a list of commits to ignore',
      ['blame', 'a.txt'],
      secret => home.git('config', 'blame.ignoreRevsFile', secret),
    ],
    [
      'the repository of another folder',
      ['show'],
      secret => {
        const other = dirname(secret);
        home.git('init', '--quiet', other);
        home.git('-C', other, 'add', 'a.txt');
        home.git('-C', other, 'commit', '--quiet', '-m', 'private');
        rmSync(join(home.project, '.git'), { recursive: true });
        home.write('.git', `gitdir: ${other}/.git\n`);
      },
    ],
  ])('a repository that shows foreign files is found: %s', (_, args, prepare) => {
    const secret = join(home.home, 'a.txt');
    home.write(secret, 'KEPT-SECRET\nKEPT-SECRET\n');
    prepare(secret);
    const { stdout, stderr } = spawnSync('git', args, {
      cwd: home.project,
      env: home.env,
      encoding: 'utf8',
    });
    expect(stdout + stderr).toContain('KEPT-SECRET');
    expect(findRepositoryPrograms(home.project)).toMatchObject({ fetchingObjects: true });
  });

  test('but nothing in a plain repository, a worktree or a submodule, nor outside of one', () => {
    const nothing = {
      showingChanges: false,
      readingFiles: false,
      fetchingObjects: false,
      lacksObjects: false,
    };
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
    const tree = join(home.home, 'tree');
    home.git('worktree', 'add', '--quiet', tree);
    expect(findRepositoryPrograms(tree)).toEqual(nothing);
    const allowFiles = ['-c', 'protocol.file.allow=always'];
    home.git(...allowFiles, 'submodule', '--quiet', 'add', home.project, 'part');
    expect(findRepositoryPrograms(join(home.project, 'part'))).toEqual(nothing);
    const separate = join(home.home, 'separate');
    home.git('init', '--quiet', `--separate-git-dir=${home.home}/store`, separate);
    expect(findRepositoryPrograms(separate)).toEqual(nothing);
    renameSync(join(home.project, '.git'), join(home.home, 'away'));
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
  });
});
