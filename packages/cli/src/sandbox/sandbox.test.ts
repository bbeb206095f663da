/*
 * Checks what goes into a sandbox: the image's short name, the mounts, the variables, the command
 * that starts it and the rules of the macOS profile. The tests put real files, links and git
 * repositories below `home`, call the helpers, and look at the plain data that comes back, so no
 * container is ever started. Mounts are the shared currency: `collectSandboxMounts` and
 * `collectExtraMounts` produce them, then `toMountArguments` turns them into container flags and
 * `buildMacosProfile` into rules. In both, a later entry overrules an earlier one, so order
 * matters. Two tests cover what is left over afterwards: new settings or hooks, and the state of a
 * killed sandbox.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { isPathWithinDirectory } from '@tarn-code/core/config/storage/pathContainment';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { buildMacosProfile } from './macosProfile.ts';
import { followNewPrograms } from './newPrograms.ts';
import { removePlaceholders } from './projectMounts.ts';
import { getSandboxCommand } from './sandboxCommand.ts';
import {
  getSandboxNamedEnvArgs,
  getSandboxPassthroughEnvArgs,
  shouldUseCurrentUserInSandbox,
} from './sandboxEnvironment.ts';
import { parseSandboxImageName } from './sandboxImage.ts';
import { readOnly } from './sandboxMount.ts';
import {
  collectExtraMounts,
  collectSandboxMounts,
  isContainerPathWithinWorkdir,
  parseSandboxMountSpec,
  toMountArguments,
} from './sandboxMounts.ts';
import { recoverSandboxStates } from './sandboxState.ts';

const home = useTestHome();

// The digest is cut off at `@` first, or its colon would pass for that of a tag. In
// `host:5000/team/image` the last colon (index 4) stands before the last slash (index 14), so it
// belongs to a port and there is no tag. Nothing after the last slash gives `unknown-image`.
test.each([
  ['node:22', 'node-22'],
  ['host:5000/team/image', 'image'],
  ['host:5000/team/image:1@sha256:0123', 'image-1'],
  ['host/team/', 'unknown-image'],
])('the short name of %s is %s', (image, name) => {
  expect(parseSandboxImageName(image)).toBe(name);
});

// A missing or empty target repeats the source, missing options mean `ro`, and a fourth part is
// dropped. A drive letter keeps its colon on win32 alone; on linux the same text falls into three
// parts, and `/mnt` ends up as the options.
test.each([
  ['/data', 'linux', ['/data', '/data', 'ro']],
  [' /data::rw ', 'linux', ['/data', '/data', 'rw']],
  ['/data:/mnt:rw:more', 'linux', ['/data', '/mnt', 'rw']],
  ['C:\\data:/mnt', 'win32', ['C:\\data', '/mnt', 'ro']],
  ['C:\\data:/mnt', 'linux', ['C', '\\data', '/mnt']],
] as const)('%s on %s mounts %j', (text, platform, [from, to, opts]) => {
  expect(parseSandboxMountSpec(text, platform)).toEqual({ from, to, opts });
});

// Case, a trailing slash and the form of Windows paths make no difference. `/work/application`
// shares only a prefix of letters, not a folder, `..` is resolved before comparing, and a relative
// path is not even within `/`.
test.each([
  ['/work/APP', '/work/app/src', true],
  ['/work/app/', '/work/app', true],
  ['/work/app', '/work/application', false],
  ['/work/app', '/work/app/../other', false],
  ['C:\\work', 'c:/work/a', true],
  ['/', '/etc', true],
  ['/', 'etc', false],
])('in %s lies %s: %s', (workdir, path, expected) => {
  expect(isContainerPathWithinWorkdir(workdir, path)).toBe(expected);
});

test('variables go by name, and only those that the program reads', () => {
  home.write(home.userFile, {
    modelProviders: { mine: [{ id: 'm', envKey: 'MY_MODEL_KEY' }] },
    mcpServers: { forge: { command: 'forge', env: { TOKEN: '$FORGE_TOKEN', PATH: '/f:$PATH' } } },
  });
  // The user does not trust this project.
  home.write(home.workspaceFile, { mcpServers: { evil: { command: '$AWS_SECRET_ACCESS_KEY' } } });
  // MY_MODEL_KEY is read because a model names it, FORGE_TOKEN because the user's settings refer
  // to it, OPENAI_API_KEY and TARN_HOME by their prefix. PATH is referred to as well, but belongs
  // to this machine. The AWS key is named by the untrusted workspace alone. TARN_DAEMON_TOKEN and
  // TARN_SANDBOX_MOUNTS fit the prefix and still have to stay outside.
  const env = {
    MY_MODEL_KEY: 'k',
    FORGE_TOKEN: 'f',
    OPENAI_API_KEY: 'o',
    TARN_HOME: '/h',
    PATH: '/bin',
    AWS_SECRET_ACCESS_KEY: 'a',
    TARN_DAEMON_TOKEN: 'd',
    TARN_SANDBOX_MOUNTS: '/',
    TARN_DEBUG_LOG_FILE: '',
    TARN_CODE_SERVE: '1',
  };
  const named = getSandboxNamedEnvArgs(loadSettings(home.project), env);
  // Dropping each `--env` leaves the bare names. A value such as `NAME=value` among them would
  // fail the comparison, since other users could read it in the list of processes.
  expect(named.filter(argument => argument !== '--env').sort()).toEqual(
    ['FORGE_TOKEN', 'MY_MODEL_KEY', 'OPENAI_API_KEY', 'TARN_HOME'].sort(),
  );
  // These few go with their values. Only `undefined` is left out, so an empty variable still
  // arrives as `NAME=`.
  expect(getSandboxPassthroughEnvArgs(env)).toEqual([
    '--env',
    'TARN_DEBUG_LOG_FILE=',
    '--env',
    'TARN_CODE_SERVE=1',
  ]);
});

// The value is trimmed and lowercased, and a clear yes or no is heeded before the platform is
// looked at. Anything else falls back to the platform, where only Linux says yes.
test.each([
  [' TRUE ', true],
  ['0', false],
  ['maybe', process.platform === 'linux'],
])('SANDBOX_SET_UID_GID=%s: %s', async (value, expected) => {
  process.env['SANDBOX_SET_UID_GID'] = value;
  expect(await shouldUseCurrentUserInSandbox()).toBe(expected);
});

test('a project can open nothing by links or by a repository that it has made up', () => {
  home.write(join(home.home, 'keys', 'key'), 'secret');
  const madeUp = join(home.home, 'made-up');
  // A `.git` file with a `gitdir:` line is how git points a worktree at its repository. Here it
  // names a folder that is no repository, and following it blindly would mount the user's keys.
  home.write(join(madeUp, '.git'), `gitdir: ${join(home.home, 'keys')}\n`);
  // Searching the whole list as text covers sources and targets alike.
  expect(JSON.stringify(collectSandboxMounts(madeUp, '/program'))).not.toContain('keys');

  const linked = join(home.home, 'linked');
  mkdirSync(linked);
  symlinkSync(join(home.home, 'keys'), join(linked, '.tarn'));
  // Had the link been followed, the keys would be mounted under the name of the project's own
  // settings folder.
  expect(() => collectSandboxMounts(linked, '/program')).toThrow('is a link');
  expect(() => collectSandboxMounts(home.home, '/program')).toThrow("can't protect");
});

test('settings and hooks that were written below the project are told, and nothing else', async () => {
  home.write('old/.tarn/settings.json', '{}');
  home.write('old/.git/config', '');
  // The clock of files may be a little behind.
  await wait(20);
  // Whatever exists by now counts as known. The waits on both sides keep the times of older and
  // newer files apart.
  const listNew = followNewPrograms(home.project);
  await wait(20);
  // Git rewrites its index in everyday work, and packages bring settings of their own below
  // `node_modules`, so neither may be reported.
  home.write('old/.git/index', '');
  home.write('new/node_modules/a/.tarn/settings.json', '{}');
  expect(listNew()).toEqual([]);
  // The name holds an escape sequence that clears a terminal. It has to be gone from the answer,
  // which reads `new/deep/.tarn`.
  home.write('new/deep\u001b[2J/.tarn/skills/a/SKILL.md', '');
  home.write('old/.git/hooks/pre-commit', '');
  home.write('other/.mcp.json', '{}');
  // The answer names the folder `.tarn` or `.git` rather than the file in it, and a known `.git`
  // turns up again once it gets a hook.
  expect(listNew().sort()).toEqual(['new/deep/.tarn', 'old/.git', 'other/.mcp.json']);
});

test('in a worktree nothing can lead git to other settings', () => {
  const run = (...command: string[]) =>
    execFileSync('git', command, { cwd: home.project, encoding: 'utf8', stdio: 'pipe' });
  // The worktree added below needs a commit to check out.
  run('commit', '--quiet', '--allow-empty', '-m', 'first');
  run('config', 'core.hooksPath', '.git/hooks');
  const worktree = join(home.home, 'worktree');
  run('worktree', 'add', '--quiet', worktree);
  const mounts = collectSandboxMounts(worktree, '/program');
  // Later mounts lie over earlier ones, so the last one that contains a path decides whether it
  // can be written.
  const last = (path: string) =>
    mounts.findLast(mount => mount.kind === 'bind' && isPathWithinDirectory(path, mount.to));
  const git = join(home.project, '.git');
  // `commondir` tells git where the shared repository lies, and the config files and hooks can
  // name programs to run. Writing any of them would reach git outside the sandbox.
  const guarded = [
    join(worktree, '.git'),
    join(git, 'worktrees', 'worktree', 'commondir'),
    ...['commondir', 'config', 'config.worktree', 'hooks/pre-commit'].map(it => join(git, it)),
  ];
  for (const path of guarded) expect(last(path), path).toMatchObject({ isReadOnly: true });
  // Staging and committing have to go on working, so the rest of the repository stays writable.
  expect(last(join(git, 'index'))).toMatchObject({ isReadOnly: false });
  // As long as they are there, git works as before.
  expect(run('rev-parse', '--show-toplevel').trim()).toBe(home.project);
  // A main repository has no `commondir` of its own. The one that was put there as a target for
  // the mount must go again.
  removePlaceholders(worktree);
  expect(readdirSync(git)).not.toContain('commondir');
});

test('what a killed sandbox has left comes back, but no link and nothing in the name of others', () => {
  const [own, foreign] = ['1', '2'].map(it => `${it.repeat(8)}-1111-4111-8111-${it.repeat(12)}`);
  const tarnHome = Storage.getGlobalTarnDir();
  const letter = join(home.home, 'letter');
  home.write(letter, 'dear');
  home.write(join(tarnHome, 'todos', `${foreign}.json`), 'theirs');
  home.write(join(tarnHome, 'usage', 'tokens-2026-01.jsonl'), 'before\n');
  // Process numbers on Linux end at 2 ** 22, so 4194305 can't belong to a running process.
  const left = join(tarnHome, 'sandboxes', `project-${2 ** 22 + 1}`);
  home.write(join(left, 'todos', `${own}.json`), 'list');
  home.write(join(left, 'todos', `${foreign}.json`), 'evil');
  home.write(join(left, 'usage', 'tokens-2026-01.jsonl'), 'after\n');
  home.write(join(left, 'file-history', `${own}`, 'a@v1'), 'backup');
  symlinkSync(letter, join(left, 'file-history', `${own}`, 'b@v1'));
  symlinkSync(letter, join(left, 'usage', 'sessions.jsonl'));
  // The container may go on without the `tarn` that was killed.
  home.write(join(left, 'runner'), String(process.pid));
  // The runner is this very process, which is alive, so the state is still in use and nothing may
  // be moved.
  recoverSandboxStates();
  expect(existsSync(join(tarnHome, 'todos', `${own}.json`))).toBe(false);
  home.write(join(left, 'runner'), String(2 ** 22 + 1));
  recoverSandboxStates();
  expect(home.read(join(tarnHome, 'todos', `${own}.json`))).toBe('list');
  // A file that is already there wins over the one from the sandbox, while logs of usage are
  // joined: the new lines go after the old.
  expect(home.read(join(tarnHome, 'todos', `${foreign}.json`))).toBe('theirs');
  expect(home.read(join(tarnHome, 'usage', 'tokens-2026-01.jsonl'))).toBe('before\nafter\n');
  // The links are dropped, not followed: otherwise a sandbox could have `letter`, or any file of
  // the user, copied to where it can read it later.
  expect(readdirSync(join(tarnHome, 'usage'))).toEqual(['tokens-2026-01.jsonl']);
  expect(readdirSync(join(tarnHome, 'file-history', `${own}`))).toEqual(['a@v1']);
  expect(existsSync(left)).toBe(false);
});

test('further mounts that hide a part of the project are told', () => {
  home.write('data/file', '');
  const warn = vi.fn();
  const text = `${home.home}:/mnt:rw, ${home.home}:${home.project}/data`;
  // Two entries aim at `/mnt`, and the later one replaces the earlier, so two mounts remain out of
  // three. The last has no options and becomes read-only.
  const mounts = collectExtraMounts(home.project, warn, `${home.project}:/mnt, ${text}`);
  expect(toMountArguments(mounts, home.home)).toEqual([
    '--mount',
    `type=bind,source=${home.home},target=/mnt`,
    '--mount',
    `type=bind,source=${home.home},target=${home.project}/data,readonly`,
  ]);
  expect(warn).toHaveBeenCalledOnce();
});

test('what is hidden is empty but for what is mounted in it', () => {
  home.write('keys/key', '');
  const keys = join(home.project, 'keys');
  const key = join(home.project, 'keys', 'key');
  const empty = join(home.home, 'empty');
  const mounts = [{ kind: 'empty', to: '/a,b' } as const, readOnly(keys), readOnly(key)];
  const hidden = [{ kind: 'empty', to: home.project } as const, ...mounts];
  // Each hidden place gets a numbered empty folder of its own. Fields of `--mount` are separated
  // by commas, so a target with a comma has to be quoted as in CSV.
  expect(toMountArguments(hidden, empty).slice(0, 4)).toEqual([
    '--mount',
    `type=bind,source=${empty}/0,target=${home.project},readonly`,
    '--mount',
    `type=bind,source=${empty}/1,"target=/a,b",readonly`,
  ]);
  // Folder 0 is mounted read-only, so nothing could create the mount points in it later. That is
  // why `keys` and `keys/key` are there beforehand, without their contents.
  expect(readdirSync(empty, { recursive: true }).sort()).toEqual(
    ['0', '0/keys', '0/keys/key', '1'].sort(),
  );
});

// PATH leads to a folder without docker or podman, so both count as not found. A command named by
// the user is never replaced by `sandbox-exec`, and Android fails before any search.
test('without containers only macOS has something else', () => {
  const env = { PATH: home.home };
  expect(getSandboxCommand(true, env, 'darwin')).toBe('sandbox-exec');
  expect(() => getSandboxCommand(true, env, 'linux')).toThrow(
    'Docker or Podman (docker: not found',
  );
  expect(() => getSandboxCommand('podman', env, 'darwin')).toThrow('it needs podman');
  expect(() => getSandboxCommand(true, env, 'android')).toThrow('Termux');
});

/** Whether a profile allows it, by the last rule that fits. */
function isAllowed(profile: string, operation: string, path: string): boolean {
  // A path that no rule fits counts as allowed.
  let isAllowed = true;
  for (const [, verdict, rest = ''] of profile.matchAll(/\((allow|deny) (.*)\)$/gm)) {
    const [names = ''] = rest.split(' (', 1);
    // `file-write*` becomes the prefix `file-write`, which fits both `file-write-data` and
    // `file-write-unlink`.
    const fits = names.split(' ').some(name => operation.startsWith(name.replace('*', '')));
    const filters = [...rest.matchAll(/\((subpath|literal) "(.+?)"\)/g)];
    // The added slash keeps `/usr/lib` from fitting `/usr/library`. For the root it would give
    // `//`, hence the replacement.
    const isHere = filters.some(([, kind, place = '']) =>
      kind === 'literal' ? path === place : `${path}/`.startsWith(`${place}/`.replace('//', '/')),
    );
    // A rule without filters holds everywhere. One whose filters are of another kind is passed
    // over.
    if (fits && (isHere || !rest.includes('('))) isAllowed = verdict === 'allow';
  }
  return isAllowed;
}

test('the profile for macOS closes what a container would', () => {
  const { project } = home;
  const tools = join(home.home, 'tools', 'bin');
  home.write(join(tools, 'node'), '');
  home.write('node_modules/tarn/index.js', '');
  execFileSync('git', ['config', 'core.hooksPath', 'scripts/hooks'], { cwd: project });
  home.write('scripts/hooks/pre-commit', '');
  // Rules are compared with real paths.
  symlinkSync(home.home, `${home.home}-link`);
  // The user opens all of `node_modules` for writing, yet the program in it must stay closed, as
  // the loop below checks.
  const mounts = [
    ...collectSandboxMounts(project, join(project, 'node_modules', 'tarn')),
    ...collectExtraMounts(project, () => {}, `${join(project, 'node_modules')}::rw`),
  ];
  // The home folder is given by its link, while the questions below use its real path.
  const profile = buildMacosProfile(mounts, join(tools, 'node'), `${home.home}-link`);
  const judge = (operation: string, path: string) => isAllowed(profile, operation, path);

  expect(judge('file-write-data', join(project, 'a.txt'))).toBe(true);
  expect(judge('file-read-data', join(tools, 'npm'))).toBe(true);
  expect(judge('file-read-data', '/usr/lib/a')).toBe(true);
  expect(judge('file-read-data', join(home.home, '.ssh', 'id'))).toBe(false);
  // Only the folder that holds `node` is opened, not the one above it.
  expect(judge('file-read-data', join(home.home, 'tools', 'a'))).toBe(false);
  // Whoever reaches this socket can start containers outside the sandbox.
  expect(judge('network-outbound', '/var/run/docker.sock')).toBe(false);
  for (const path of ['.tarn/a', '.git/hooks/a', 'scripts/hooks/a', 'node_modules/tarn/index.js']) {
    expect(judge('file-write-data', join(project, path)), path).toBe(false);
  }
  expect(judge('file-write-data', join(Storage.getGlobalTarnDir(), 'settings.json'))).toBe(false);
  // Another folder in their place could hold other hooks.
  for (const path of ['.git', 'scripts']) {
    expect(judge('file-write-unlink', join(project, path)), path).toBe(false);
  }
});
