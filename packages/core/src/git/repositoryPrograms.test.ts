/*
 * Holds the search for programs in a repository against what git really does. Most tests build a
 * real repository, ask `findRepositoryPrograms` about it, and then run git there to see the
 * effect: a planted program leaves a trace file, or a secret text turns up in the output. `home`,
 * `trace` and `program` are made anew before each test of the group. The trace is not removed
 * within a test, so a check that nothing has run must come before the git command that does run
 * the program. The last test covers the opposite, usual setups in which nothing may be reported.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { usePreparedHome } from '@tarn-code/testkit/homes/usePreparedHome';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { parseGitConfig } from './gitConfigFile.ts';
import { startGit } from './gitRunner.ts';
import { findRepositoryPrograms } from './repositoryPrograms.ts';

// Names come out in lower case, even the quoted middle part, whose backslash stays. A name without
// `=` has an empty value. A `#` starts a comment outside quotes and is plain text inside them, and
// a backslash at the end of a line joins the next one. Text that can't be parsed gives undefined
// for the whole file, not the settings found so far.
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
  // Two commits, so that `HEAD~1` exists and holds `a.txt` with `one`, while the work tree has
  // `two`. Several tests below depend on both texts.
  const createRepository = usePreparedHome(({ git, write }) => {
    for (const text of ['one\n', 'two\n']) {
      write('a.txt', text);
      git('add', '.');
      git('commit', '--quiet', '-m', text);
    }
  });

  beforeEach(() => {
    home = createRepository();
    // Does not exist until the program has run, so its presence is the proof.
    trace = join(home.home, 'ran');
    program = join(home.home, 'program.sh');
    home.write(program, `#!/bin/sh\ntouch "${trace}"\n`);
    chmodSync(program, 0o755);
  });

  afterEach(() => vi.unstubAllEnvs());

  // Tells whether the program has run at some time since the test began, not just during this
  // command. The pager and the prompt are set so that git doesn't wait for a terminal.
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
    // Git records the nested clone as a submodule although there is no `.gitmodules` file.
    home.git('add', 'inner');
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(false);
    // Version 4 of the index shortens each path by what it shares with the one before, so the
    // entry for `inner` has to be found in both layouts. The setting stays in place for the second
    // round.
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
    // The submodule now stands one commit behind the one recorded, which gives the outer diff
    // something to show.
    home.git('-C', 'inner', 'reset', '--quiet', '--hard', 'HEAD~1');
    // With this, git shows the changes inside the submodule by starting another git there, which
    // follows the settings of `inner`. The `--no-ext-diff` given to the outer command does not
    // stop it, as the last line proves.
    home.git('config', 'diff.submodule', 'diff');
    home.git('-C', 'inner', 'config', 'diff.external', program);
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(true);
    // Has to come before the plain git command, which leaves the trace for good.
    await startGit(home.project, ['diff', '--no-ext-diff', 'HEAD'], { env: home.env });
    expect(existsSync(trace)).toBe(false);
    expect(run(home.project, 'diff', '--no-ext-diff', 'HEAD')).toBe(true);
  });

  test('in a checked-in folder that looks like the inside of a repository', () => {
    const folder = join(home.project, 'docs');
    // The folder name begins with a blank, and so does the text in `commondir`. A reader that
    // trims the line would look for `store` and miss the settings.
    cpSync(join(home.project, '.git'), join(folder, ' store'), { recursive: true });
    home.write(join(folder, 'commondir'), ' store\n');
    // There is no `refs` folder here, so the link leads nowhere. Its text alone makes the folder
    // pass for a repository.
    symlinkSync('refs/heads/main', join(folder, 'HEAD'));
    home.write(join(folder, ' store/config'), `[diff "x"]\n\ttextconv = ${program}`);
    home.write(join(folder, ' store/info/attributes'), '* diff=x');
    expect(findRepositoryPrograms(folder).showingChanges).toBe(true);
    // The same files mean nothing when the question is asked for the project, whose own `.git` is
    // found first.
    expect(findRepositoryPrograms(home.project).showingChanges).toBe(false);
    expect(run(folder, 'log', '-p')).toBe(true);
  });

  test.each<[string, (head: string) => unknown]>([
    ['other text', head => writeFileSync(head, 'broken')],
    [
      'a link, also to what it should be',
      head => {
        // The content behind the link is still right. Git rejects it because the target does not
        // begin with `refs/`.
        renameSync(head, `${head}2`);
        symlinkSync('HEAD2', head);
      },
    ],
  ])('behind a folder that git finds broken, since its HEAD is %s', (_, breakHead) => {
    // The project folder now looks like a bare repository itself. When git rejects the `.git`
    // inside, it takes the folder, and with it the `config` written below. The copy is made first,
    // so its own HEAD stays intact.
    cpSync(join(home.project, '.git'), home.project, { recursive: true });
    breakHead(join(home.project, '.git/HEAD'));
    home.write('config', `[diff]\n\texternal = ${program}`);
    expect(findRepositoryPrograms(home.project).showingChanges).toBe(true);
    expect(run(home.project, 'diff', 'HEAD~1', 'HEAD')).toBe(true);
  });

  /** Takes the shell's `$P` for the program, and appends to the settings what is printed. */
  test.each([
    ['a name that ends early', `printf '[core "fsmonitor\\0x"]\\ny = %s' $P`],
    [
      'an empty driver',
      `printf '[diff ""]\\ncommand = %s' $P; echo '* diff=' >.git/info/attributes`,
    ],
    [
      'hooks elsewhere, says an include that does not count',
      `printf 'two\\n' >a.txt; mkdir -p .git/hooks; cp $P .git/hooks/post-index-change; printf '[core]\\nhooksPath = x' >.git/b
      printf '[includeIf "gitdir:/nowhere/"]\\npath = b'`,
    ],
    [
      'an include behind a link',
      `mkdir -p .git/c/d; ln -s c/d .git/l; printf '[core]\\nfsmonitor = %s' $P >.git/c/b
      printf '[include]\\npath = l/../b'`,
    ],
    [
      'an include whose name ends with a blank that git keeps',
      `printf '[core]\\nfsmonitor = %s' $P >"$(printf '.git/b\\v')"; printf '[include]\\npath = b\\v'`,
    ],
    [
      'settings in another folder, whose name ends early',
      `mkdir .git/b; cp -r .git/config .git/objects .git/refs .git/b
      printf '[core]\\nfsmonitor = %s' $P >>.git/b/config; printf 'b\\0x' >.git/commondir`,
    ],
    [
      'files that are sent while they are compared',
      `cp $P "$HOME/git-lfs"; printf '* filter=lfs' >.git/info/attributes
      printf '[filter "lfs"]\\nclean = git-lfs push --all o'`,
    ],
    [
      'a number that git takes for a name',
      `cp $P "$HOME/9999999999"; printf '[core]\\nfsmonitor = 9999999999'`,
    ],
  ])('in spite of %s', (_, script) => {
    // As long as `two` with its line end, 4 bytes each. With equal sizes git has to compare the
    // contents, and for that it runs the filter.
    home.write('a.txt', 'owt\n');
    const env = { ...home.env, P: program, HOME: home.home };
    // Some of the scripts write to `.git/info/attributes` and would fail without the folder.
    mkdirSync(join(home.project, '.git/info'), { recursive: true });
    const added = execFileSync('sh', ['-c', script], { cwd: home.project, env, encoding: 'utf8' });
    appendFileSync(join(home.project, '.git/config'), added);
    // The cases touch different kinds of programs, so one flag of any kind is enough.
    expect(Object.values(findRepositoryPrograms(home.project))).toContain(true);
    // Lets git find the programs that the scripts copy to the home folder under a bare name,
    // `git-lfs` and `9999999999`.
    const path = `${home.home}${delimiter}${process.env['PATH']}`;
    spawnSync('sh', ['-c', 'git status; git diff'], {
      cwd: home.project,
      env: { ...env, PATH: path },
    });
    expect(existsSync(trace)).toBe(true);
  });

  test.each([
    ['core.hooksPath', '.githooks', '.githooks/post-index-change'],
    ['core.fsmonitor', '.git/hooks/watch', '.git/hooks/watch'],
    ['core.fsmonitor', "sh 'tools/watch'", 'tools/watch'],
  ])('where the settings of the user name it: %s = %s', (name, value, file) => {
    const settings = join(home.home, 'settings');
    // The search reads the environment of this process, while the git commands get `home.env`, so
    // both must name the file. The stub is taken back after each test.
    vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
    home.env['GIT_CONFIG_GLOBAL'] = settings;
    home.git('config', '--global', name, value);
    // The program does not exist yet. A monitor counts as soon as it is named, but a folder for
    // hooks does not count until a hook lies in it.
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(name === 'core.fsmonitor');
    mkdirSync(dirname(join(home.project, file)), { recursive: true });
    cpSync(program, join(home.project, file));
    // The same text in a newer file makes git write its index anew.
    home.write('a.txt', 'two\n');
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(true);
    expect(run(home.project, 'status')).toBe(true);
    // This path lies outside the project, so the repository has no say in what runs there.
    home.git('config', '--global', name, join(home.home, 'own'));
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(false);
  });

  test('where a program of the user takes its code from strangers', () => {
    const settings = join(home.home, 'settings');
    vi.stubEnv('GIT_CONFIG_GLOBAL', settings);
    // Python looks for a module named with `-m` in the current folder too, so the project can
    // supply the code for a command of the user.
    home.write(settings, '[filter "notes"]\nclean = python3 -m notes\n');
    const isFound = (isForeign: boolean) =>
      findRepositoryPrograms(home.project, isForeign).readingFiles;
    expect([isFound(false), isFound(true)]).toEqual([false, false]);
    home.write('notes.py', '');
    // With `notes.py` in the project the filter is reported, but just for a folder that is said to
    // be foreign.
    expect([isFound(false), isFound(true)]).toEqual([false, true]);
  });

  // Changes the index of the project in place and renews its checksum. The change must keep the
  // length, because the buffer can't grow.
  const changeIndex = (change: (index: Buffer) => unknown) => {
    const file = join(home.project, '.git/index');
    const index = readFileSync(file);
    change(index);
    // The file ends with a SHA-1 of 20 bytes over what comes before it. Git would refuse the index
    // if the old sum stayed.
    const end = index.length - 20;
    createHash('sha1').update(index.subarray(0, end)).digest().copy(index, end);
    writeFileSync(file, index);
  };

  // Each case gives a script that builds the repository and a step that then hides the submodule.
  // In the first, the mode `0xe000` becomes `0xe1a4`: the upper four bits are the same, so git
  // still sees a submodule, while a comparison with the exact number would miss it.
  test.each<[string, string, () => unknown]>([
    [
      'by its mode',
      'git clone -q . b/inner; git add b/inner',
      // Git looks at the upper bits only.
      () =>
        changeIndex(index =>
          index.writeUInt32BE(0xe1a4, index.indexOf(Buffer.from([0, 0, 0xe0, 0]))),
        ),
    ],
    [
      'in the place of a file that a second index names',
      `mkdir b; echo >b/inner; git add b; git config splitIndex.maxPercentChange 100
      git update-index --split-index; rm b/inner; git clone -q . b/inner; git add b/inner`,
      () => undefined,
    ],
    [
      'in a folder that is not to be checked out',
      `mkdir b c; echo >b/f; echo >c/f; git add .; git commit -qm plain; git tag plain
      git clone -q . b/inner; git add b/inner; git commit -qm more; git tag more; git reset -q --hard plain
      rm -rf ../kept; mv b/inner ../kept; git sparse-checkout set --cone --sparse-index c
      mkdir b; mv ../kept b/inner`,
      () => {
        // A sparse index holds the folder `b` as one entry with the id of its tree. Ids stand
        // there as raw bytes, hence the decoding from hex.
        const [plain, more] = ['plain:b', 'more:b'].map(name =>
          Buffer.from(home.git('rev-parse', name).trim(), 'hex'),
        );
        // Puts the tree that has the submodule in the place of the one that has just a file. Both
        // ids have the same length, so nothing else moves.
        changeIndex(index => more!.copy(index, index.indexOf(plain!)));
      },
    ],
  ])('in a submodule that the index hides %s', (_, script, hide) => {
    execFileSync('sh', ['-c', script], { cwd: home.project, env: home.env, stdio: 'ignore' });
    hide();
    // Set after the script, so that none of its git commands can have left the trace.
    execFileSync('git', ['-C', 'b/inner', 'config', 'core.fsmonitor', program], {
      cwd: home.project,
    });
    expect(findRepositoryPrograms(home.project).readingFiles).toBe(true);
    expect(run(home.project, 'status')).toBe(true);
  });

  test.each([
    ['remote.o.promisor=true', 'remote.o.uploadpack=PROGRAM'],
    ['remote.o.partialclonefilter=blob:none', 'remote.o.uploadpack=PROGRAM'],
  ])('in a repository that lacks objects: %s, %s', (...settings) => {
    const copy = join(home.home, 'copy');
    cpSync(home.project, copy, { recursive: true });
    // The id of the text `one`, which the newest commit no longer uses. The copy therefore works
    // until something asks for the older version.
    const id = home.git('rev-parse', 'HEAD~1:a.txt').trim();
    // A loose object lies in a folder named after the first two digits of its id, in a file named
    // after the rest.
    rmSync(join(copy, '.git/objects', id.slice(0, 2), id.slice(2)));
    for (const setting of ['remote.o.url=../app', ...settings]) {
      const [name = '', value = ''] = setting.replace('PROGRAM', program).split('=');
      execFileSync('git', ['-C', copy, 'config', name, value]);
    }
    expect(findRepositoryPrograms(copy).fetchingObjects).toBe(true);
    // Git misses the object, tries to fetch it from the remote and starts the `uploadpack` program
    // for that. The fetch itself fails, but the trace counts.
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
    // The original project still has the object, so a fetch from there can succeed.
    configure('remote.o.url', home.project);
    configure('remote.o.promisor', 'true');
    expect(findRepositoryPrograms(copy).lacksObjects).toBe(true);
    const options = { env: home.env };
    // Must be asked while the object is missing: the command has to fail and not fetch it.
    await expect(startGit(copy, ['show', 'HEAD~1:a.txt'], options)).rejects.toThrow();
    // Plain git gets it at once.
    expect(() => run(copy, 'cat-file', '-e', id)).not.toThrow();
    // The same command works now, because plain git has put the object into the copy. This shows
    // that the missing object was the reason for the failure above.
    expect(await startGit(copy, ['show', 'HEAD~1:a.txt'], options)).toBe('one\n');
  });

  /** Gives a bare repository of the user. */
  const commitElsewhere = (secret: string): string => {
    const folder = dirname(secret);
    const other = join(folder, 'other.git');
    // The name of the branch matters, since cases below link to `refs/heads/main` of this
    // repository.
    home.git('init', '--quiet', '--bare', '--initial-branch=main', other);
    home.git(`--git-dir=${other}`, `--work-tree=${folder}`, 'add', secret);
    home.git(`--git-dir=${other}`, `--work-tree=${folder}`, 'commit', '--quiet', '-m', 'private');
    return other;
  };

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
        // This file tells where the worktree lies, and `worktree list` prints what it reads there.
        // It has to go before the link can take its place.
        rmSync(join(home.project, '.git/worktrees/tree/gitdir'));
        symlinkSync(secret, join(home.project, '.git/worktrees/tree/gitdir'));
      },
    ],
    [
      'a link in the place of a list of graphs',
      ['log'],
      secret => {
        const folder = join(home.project, '.git/objects/info/commit-graphs');
        mkdirSync(folder, { recursive: true });
        home.write(secret, 'KEPT-SECRET '.repeat(9));
        symlinkSync(secret, join(folder, 'commit-graph-chain'));
      },
    ],
    [
      'a link in a borrowed store',
      ['log'],
      secret => {
        mkdirSync(join(home.project, 'store/info'), { recursive: true });
        symlinkSync(secret, join(home.project, 'store/info/alternates'));
        // Git takes the path relative to `.git/objects`, so `../../store` is the `store` folder in
        // the project. The link to the secret is thus one step further away, in the list of the
        // borrowed store.
        home.write('.git/objects/info/alternates', '../../store\n');
      },
    ],
    [
      'attributes from elsewhere',
      ['check-attr', '-a', 'a.txt'],
      secret => {
        // The slash and the plus sign make the name of the attribute invalid, and git repeats
        // invalid names in its warning.
        home.write(secret, 'machine KEPT-SECRET/+\n');
        home.git('config', 'core.attributesFile', secret);
      },
    ],
    [
      'settings from elsewhere',
      ['config', '--list'],
      secret => {
        home.write(secret, '[client]\npassword = KEPT-SECRET\n');
        home.git('config', 'include.path', secret);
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
        // The folder must go first, as a file of the same name takes its place.
        rmSync(join(home.project, '.git'), { recursive: true });
        home.write('.git', `gitdir: ${other}/.git\n`);
      },
    ],
    ...['2', '4'].map((version): [string, string[], (secret: string) => unknown] => [
      `an index of version ${version} with a path that leads out`,
      ['diff'],
      () => {
        // This name is as long as `../a.txt`, 8 characters each. It can be added in the usual way
        // and then be overwritten in the index without moving anything, whereas `git add` would
        // refuse a path that leads out.
        home.write('.-/a.txt', '');
        home.write('../a.txt', 'KEPT-SECRET');
        home.git('add', '.');
        home.git('update-index', '--index-version', version);
        changeIndex(index => index.write('../a.txt', index.indexOf('.-/a.txt')));
      },
    ]),
    [
      'a bare repository elsewhere',
      ['show'],
      secret => {
        const other = commitElsewhere(secret);
        rmSync(join(home.project, '.git'), { recursive: true });
        home.write('.git', `gitdir: ${other}\n`);
      },
    ],
    [
      'links to a bare repository',
      ['show'],
      secret => {
        const other = commitElsewhere(secret);
        // HEAD and the settings stay those of the project. Its branch `main` now resolves to the
        // foreign commit, because the linked `refs` has a branch of that name.
        for (const name of ['objects', 'refs']) {
          rmSync(join(home.project, '.git', name), { recursive: true });
          symlinkSync(join(other, name), join(home.project, '.git', name));
        }
      },
    ],
    [
      'a link to a branch whose objects are borrowed',
      ['show', 'other'],
      secret => {
        const other = commitElsewhere(secret);
        // Both lines are needed: the link gives the id of the foreign commit, and the borrowed
        // store gives the objects behind it.
        home.write('.git/objects/info/alternates', `${other}/objects\n`);
        symlinkSync(join(other, 'refs/heads/main'), join(home.project, '.git/refs/heads/other'));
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
    // Some of the commands print the secret as a result, others quote it in an error message, so
    // both outputs count.
    expect(stdout + stderr).toContain('KEPT-SECRET');
    // The other flags are left open here.
    expect(findRepositoryPrograms(home.project)).toMatchObject({ fetchingObjects: true });
  });

  test('but nothing in a plain repository, a worktree or a submodule, nor outside of one', () => {
    const nothing = {
      showingChanges: false,
      readingFiles: false,
      fetchingObjects: false,
      lacksObjects: false,
      borrowsObjects: false,
    };
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
    // Settings that common tools and users leave behind. Some name a program or a folder for
    // hooks, yet none of them may raise a flag, or ordinary repositories would be reported.
    const usual = [
      'alias.st=status',
      'branch.main.vscode-merge-base=origin/main',
      'commit.gpgSign=true',
      'core.editor=vim',
      'core.hooksPath=.husky/_',
      'filter.lfs.process=git-lfs filter-process',
      'gitflow.branch.master=main',
      'http.https://github.com/.extraHeader=x',
      'lfs.https://example.com/a.git/info/lfs.access=basic',
      'merge.tool=vimdiff',
      'remote.origin.gh-resolved=base',
      'user.signingKey=x',
    ];
    // The splitting relies on there being one `=` in each setting.
    for (const setting of usual) home.git('config', ...setting.split('='));
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
    const tree = join(home.home, 'tree');
    home.git('worktree', 'add', '--quiet', tree);
    expect(findRepositoryPrograms(tree)).toEqual(nothing);
    // Git refuses by default to clone a submodule from a local path.
    const allowFiles = ['-c', 'protocol.file.allow=always'];
    home.git(...allowFiles, 'submodule', '--quiet', 'add', home.project, 'part');
    expect(findRepositoryPrograms(join(home.project, 'part'))).toEqual(nothing);
    const separate = join(home.home, 'separate');
    // The `.git` in this folder is a file that names `store`, outside the work tree.
    home.git('init', '--quiet', `--separate-git-dir=${home.home}/store`, separate);
    expect(findRepositoryPrograms(separate)).toEqual(nothing);
    // A stranger's folder can name it as well, or another computer.
    expect(findRepositoryPrograms(separate, true)).not.toEqual(nothing);
    // The path stands for a folder on another computer, which is reported even without the foreign
    // flag.
    writeFileSync(join(separate, '.git'), 'gitdir: /net/example.org/a\n');
    expect(findRepositoryPrograms(separate)).not.toEqual(nothing);
    // So `repo` shares objects among its checkouts.
    const shared = join(home.project, '../.repo/project-objects/app.git');
    mkdirSync(shared, { recursive: true });
    // The objects move out of the project and a link takes their place. Unlike the links to
    // foreign stores above, this layout must pass.
    renameSync(join(home.project, '.git/objects'), join(shared, 'objects'));
    symlinkSync(join(shared, 'objects'), join(home.project, '.git/objects'));
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
    // Without its `.git` the project is no repository at all, and the answer is still the full set
    // of flags, not undefined.
    renameSync(join(home.project, '.git'), join(home.home, 'away'));
    expect(findRepositoryPrograms(home.project)).toEqual(nothing);
  });
});
