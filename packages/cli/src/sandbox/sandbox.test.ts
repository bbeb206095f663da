import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { buildMacosProfile } from './macosProfile.ts';
import { getSandboxCommand } from './sandboxCommand.ts';
import {
  getSandboxNamedEnvArgs,
  getSandboxPassthroughEnvArgs,
  shouldUseCurrentUserInSandbox,
} from './sandboxEnvironment.ts';
import { parseSandboxImageName } from './sandboxImage.ts';
import {
  collectExtraMounts,
  collectSandboxMounts,
  isContainerPathWithinWorkdir,
  parseSandboxMountSpec,
  toMountArguments,
} from './sandboxMounts.ts';

const home = useTestHome();

test.each([
  ['node:22', 'node-22'],
  ['host:5000/team/image', 'image'],
  ['host:5000/team/image:1@sha256:0123', 'image-1'],
  ['host/team/', 'unknown-image'],
])('the short name of %s is %s', (image, name) => {
  expect(parseSandboxImageName(image)).toBe(name);
});

test.each([
  ['/data', 'linux', ['/data', '/data', 'ro']],
  [' /data::rw ', 'linux', ['/data', '/data', 'rw']],
  ['/data:/mnt:rw:more', 'linux', ['/data', '/mnt', 'rw']],
  ['C:\\data:/mnt', 'win32', ['C:\\data', '/mnt', 'ro']],
  ['C:\\data:/mnt', 'linux', ['C', '\\data', '/mnt']],
] as const)('%s on %s mounts %j', (text, platform, [from, to, opts]) => {
  expect(parseSandboxMountSpec(text, platform)).toEqual({ from, to, opts });
});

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
    mcpServers: { forge: { command: 'forge', env: { TOKEN: '$FORGE_TOKEN' } } },
  });
  const env = {
    ...{ MY_MODEL_KEY: 'k', FORGE_TOKEN: 'f', OPENAI_API_KEY: 'o', TARN_HOME: '/h' },
    ...{ AWS_SECRET_ACCESS_KEY: 'a', TARN_DAEMON_TOKEN: 'd', TARN_SANDBOX_MOUNTS: '/' },
    ...{ TARN_DEBUG_LOG_FILE: '', TARN_CODE_SERVE: '1' },
  };
  const named = getSandboxNamedEnvArgs(loadSettings(home.project), env);
  expect(named.filter(argument => argument !== '--env').sort()).toEqual(
    ['FORGE_TOKEN', 'MY_MODEL_KEY', 'OPENAI_API_KEY', 'TARN_HOME'].sort(),
  );
  expect(getSandboxPassthroughEnvArgs(env)).toEqual([
    ...['--env', 'TARN_DEBUG_LOG_FILE=', '--env', 'TARN_CODE_SERVE=1'],
  ]);
});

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
  home.write(join(madeUp, '.git'), `gitdir: ${join(home.home, 'keys')}\n`);
  expect(JSON.stringify(collectSandboxMounts(madeUp, '/program'))).not.toContain('keys');

  const linked = join(home.home, 'linked');
  mkdirSync(linked);
  symlinkSync(join(home.home, 'keys'), join(linked, '.tarn'));
  expect(() => collectSandboxMounts(linked, '/program')).toThrow('is a link');
  expect(() => collectSandboxMounts(home.home, '/program')).toThrow("can't protect");
});

test('further mounts that hide a part of the project are told', () => {
  home.write('data/file', '');
  const warn = vi.fn();
  const text = `${home.home}:/mnt:rw, ${home.home}:${home.project}/data`;
  const mounts = collectExtraMounts(home.project, warn, text);
  expect(toMountArguments(mounts)).toEqual([
    ...['--mount', `type=bind,source=${home.home},target=/mnt`],
    ...['--mount', `type=bind,source=${home.home},target=${home.project}/data,readonly`],
  ]);
  expect(warn).toHaveBeenCalledOnce();
  expect(toMountArguments([{ kind: 'empty', to: '/a,b' }])).toEqual([
    ...['--mount', 'type=tmpfs,"target=/a,b"'],
  ]);
});

test('without containers only macOS has something else', () => {
  const env = { PATH: home.home };
  expect(getSandboxCommand(true, env, 'darwin')).toBe('sandbox-exec');
  expect(() => getSandboxCommand(true, env, 'linux')).toThrow(
    'Docker or Podman (docker: not found',
  );
  expect(() => getSandboxCommand('podman', env, 'darwin')).toThrow('it needs podman');
  expect(() => getSandboxCommand(true, env, 'android')).toThrow('Termux');
  const profile = buildMacosProfile(
    [
      { kind: 'bind', from: '/p', to: '/p', isReadOnly: false },
      { kind: 'bind', from: '/p/.tarn', to: '/p/.tarn', isReadOnly: true },
    ],
    '/node',
    '/Users/me',
  );
  const order = ['(deny file-write*)', '"/p"', '(deny file-write* (subpath "/p/.tarn"))'];
  const places = order.map(rule => profile.lastIndexOf(rule));
  expect(places).toEqual(places.toSorted((a, b) => a - b));
});
