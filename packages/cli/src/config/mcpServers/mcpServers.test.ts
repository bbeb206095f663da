/*
 * Tests how servers from settings, a project's `.mcp.json` and the command line are merged, held
 * back until approved, and shown with their references unresolved. Several cases write files below
 * the test home, load them through the real loaders and compare the result, while others pass
 * objects directly to the gating functions. Approvals go through a file on disk, so separate calls
 * of `loadMcpApprovals` share decisions. Environment variables have to be set before the settings
 * are loaded.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { loadSettings } from '../settings/settingsLoader.ts';
import { assembleMcpServers } from './assembleMcpServers.ts';
import { hashMcpServerConfig } from './configHash.ts';
import { loadGatedServers } from './gatedServers.ts';
import { getMcpApprovalsPath, loadMcpApprovals, normalizeProjectKeys } from './mcpApprovals.ts';
import {
  getPendingGatedMcpServers,
  getPromptableMcpServers,
  mcpGatingEqual,
  recomputeMcpGating,
} from './mcpGating.ts';
import { loadProjectMcpServers } from './projectFile.ts';
import { readSessionMcpServers } from './sessionMcpServers.ts';
import { getWrittenServer } from './writtenServer.ts';

const home = useTestHome();
const gated = (command: string, scope = 'project'): MCPServerConfig => ({ command, scope });

test('a project file overrides the user, and nobody above', () => {
  const server = (httpUrl: string) => ({ type: 'http', url: httpUrl });
  // The comment in the JSON must be tolerated. `list` is an array and `odd` has a number as its
  // command, so each gives one error and the other entries still load.
  home.write(
    '.mcp.json',
    `{ // for all
      "mcpServers": {
        "user": ${JSON.stringify(server('https://p/user'))},
        "workspace": ${JSON.stringify(server('https://p/workspace'))},
        "cli": ${JSON.stringify(server('https://p/cli'))},
        "list": [], "odd": { "command": 5 }
      } }`,
  );
  const { errors } = loadProjectMcpServers(home.project);
  expect(errors).toEqual([
    expect.stringContaining('server "list" is not an object — skipped'),
    expect.stringContaining('server "odd"'),
  ]);
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const settings = { user: { command: 'u' }, workspace: gated('w', 'workspace'), own: gated('o') };
  // Of the three names that the project file shares, only `user` is replaced: workspace settings
  // and the command line win over the project. `type: 'http'` with `url` turns into `httpUrl`.
  expect(assembleMcpServers(settings, home.project, { cli: { command: 'c' } })).toEqual({
    user: { httpUrl: 'https://p/user', scope: 'project' },
    workspace: gated('w', 'workspace'),
    cli: { command: 'c' },
    own: gated('o'),
  });
  vi.restoreAllMocks();
});

test("a project's server in the place of the user's own is known as such", () => {
  home.write(home.userFile, { mcpServers: { hub: { command: 'mine' }, other: { command: 'o' } } });
  home.write('.mcp.json', { mcpServers: { hub: { command: 'theirs' }, new: { command: 'n' } } });
  const settings = loadSettings(home.project);
  const { servers } = readSessionMcpServers(settings, { cwd: home.project, cliServers: {} });
  const replacing = Object.keys(servers).filter(name => servers[name]?.replacesOwn);
  expect(replacing).toEqual(['hub']);
  // It is approved by what it does.
  const { hub } = loadGatedServers(home.project);
  // The hash must leave out `replacesOwn`; otherwise an approval of the plain configuration would
  // not match the marked one.
  expect(hashMcpServerConfig(servers['hub']!)).toBe(hashMcpServerConfig(hub!));
});

test('what a reference stands for is not shown', () => {
  // Set before loading, because references in the user's settings are resolved as they load.
  process.env['HUB_TOKEN'] = 'top';
  const args = ['--token', '$HUB_TOKEN'];
  home.write(home.userFile, { mcpServers: { hub: { command: 'h', args } } });
  home.write('.mcp.json', { mcpServers: { own: { command: 'o', args } } });
  const settings = loadSettings(home.project);
  const { servers } = readSessionMcpServers(settings, { cwd: home.project, cliServers: {} });
  expect(servers).toMatchObject({ hub: { args: ['--token', 'top'] }, own: {} });
  for (const [name, server] of Object.entries(servers)) {
    expect(getWrittenServer(settings, home.project, name, server)).toMatchObject({ args });
  }
  // No file holds this configuration, so the very object passed in comes back, although a `hub` is
  // written in the user's file.
  const other = { command: 'from the command line' };
  expect(getWrittenServer(settings, home.project, 'hub', other)).toBe(other);
});

test.each([
  ['{"mcpServers":', 'Failed to parse'],
  ['{"mcpServers":[]}', 'has no "mcpServers" object'],
])('%s: %s', (text, error) => {
  home.write('.mcp.json', text);
  expect(loadProjectMcpServers(home.project).errors).toEqual([expect.stringContaining(error)]);
});

test('an approval is for exactly one configuration, and no session loses that of another', () => {
  const servers = {
    a: gated('a'),
    b: gated('b'),
    c: gated('c', 'workspace'),
    own: { command: 'x' },
  };
  // Both are loaded before either writes. The second write must therefore keep the approval of
  // `a`, which it had not seen at loading.
  const one = loadMcpApprovals();
  const other = loadMcpApprovals();
  one.setState(home.project, 'a', servers.a, 'approved');
  other.setState(home.project, 'b', servers.b, 'rejected');
  // `b` is rejected: still held back, but not asked about again. `c` has no decision and is in
  // both lists; `own` has no scope and is not gated.
  expect(getPendingGatedMcpServers(servers, home.project)).toEqual(['b', 'c']);
  expect(getPromptableMcpServers(servers, home.project)).toEqual(['c']);
  // One more argument makes it another configuration, so `a` is undecided again.
  const changed = { ...servers, a: { ...servers.a, args: ['--all'] } };
  expect(getPromptableMcpServers(changed, home.project)).toEqual(['a', 'c']);
  // Neither the order of the members nor the description changes what the server does, so the hash
  // has to stay the same.
  const reordered = { scope: 'project', description: 'new', command: 'a' };
  expect(hashMcpServerConfig(reordered)).toBe(hashMcpServerConfig(servers.a));
  expect(statSync(getMcpApprovalsPath()).mode & 0o777).toBe(0o600);
});

test('an approval outlasts a new value of a variable, and the server gets that value', () => {
  home.trustProject();
  const server = { command: 'run', env: { TOKEN: '$MY_TOKEN' } };
  home.write(home.workspaceFile, { mcpServers: { team: server } });
  home.write('.mcp.json', { mcpServers: { shared: server } });
  const read = (token: string) => {
    process.env['MY_TOKEN'] = token;
    const settings = loadSettings(home.project);
    return readSessionMcpServers(settings, { cwd: home.project, cliServers: {} });
  };
  // A server from workspace settings needs approval just like one from the project file.
  expect(read('old').pending).toEqual(['shared', 'team']);
  // Approved while the token is `old`: the decision has to rest on the written `$MY_TOKEN`, or the
  // next value would undo it.
  for (const [name, config] of Object.entries(loadGatedServers(home.project))) {
    loadMcpApprovals().setState(home.project, name, config, 'approved');
  }
  // The value itself contains a reference, which has to stay as text: resolving twice would
  // replace `$HOME`.
  const { pending, servers } = read('new $HOME');
  expect(pending).toEqual([]);
  const env = { TOKEN: 'new $HOME' };
  expect([servers['team'], servers['shared']]).toMatchObject([{ env }, { env }]);
});

test('a broken file of approvals approves nothing, and is kept', () => {
  const path = getMcpApprovalsPath();
  loadMcpApprovals().setState(home.project, 'a', gated('a'), 'approved');
  // Valid JSON, but a list instead of an object.
  writeFileSync(path, '[]');
  const approvals = loadMcpApprovals();
  expect(approvals.errors).toMatchObject([{ message: expect.stringContaining('not a valid') }]);
  expect(approvals.getState(home.project, 'a', gated('a'))).toBe('pending');
  approvals.setState(home.project, 'b', gated('b'), 'approved');
  const aside = readdirSync(dirname(path)).find(name =>
    name.includes('mcp-approvals.json.corrupt'),
  );
  // Without a file set aside, the path is the folder itself, and reading it fails the test.
  expect(readFileSync(join(dirname(path), aside ?? ''), 'utf8')).toBe('[]');
});

test('on Windows the spellings of a folder are one, and a rejection wins', () => {
  const record = (status: string) => ({ s: { status } });
  // The rejection stands first, so simply letting the later entry win would fail here.
  const approvals = { 'C:\\Work': record('rejected'), 'c:\\work': record('approved') };
  expect(normalizeProjectKeys(approvals, 'win32')).toEqual({ 'c:\\work': record('rejected') });
  expect(normalizeProjectKeys(approvals, 'linux')).toBe(approvals);
});

// `toEqual` takes a missing member and an undefined one as equal, so the second row needs no
// `excluded`: its `['']` is filtered to nothing and becomes undefined.
test.each([
  [{}, undefined, { allowed: undefined, excluded: undefined }],
  [{ mcp: { allowed: ['a', '', 'b'], excluded: [''] } }, ['b', 'c'], { allowed: ['b'] }],
  [{ mcp: { excluded: ['x', ''] } }, ['b'], { allowed: ['b'], excluded: ['x'] }],
])('%j started with %j is gated by %j', (settings, bootAllowed, expected) => {
  const servers = { a: gated('a') };
  const gating = recomputeMcpGating(settings, servers, home.project, bootAllowed, false);
  expect(gating).toEqual({ ...expected, pending: ['a'] });
  expect(recomputeMcpGating(settings, servers, home.project, bootAllowed, true).pending).toBe(
    undefined,
  );
});

test('an empty list allows nothing, but excludes nothing either', () => {
  expect(mcpGatingEqual({ excluded: [] }, {})).toBe(true);
  expect(mcpGatingEqual({ allowed: [] }, {})).toBe(false);
  expect(mcpGatingEqual({ pending: ['a', 'b'] }, { pending: ['b', 'a'] })).toBe(true);
});
