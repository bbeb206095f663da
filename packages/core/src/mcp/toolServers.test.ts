import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { Config } from '../config/config.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import { loadExtension } from '../extensions/loadExtension.ts';
import { PermissionManager } from '../permissions/permissionManager.ts';
import { ToolRegistry } from '../tools/base/toolRegistry.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import { getWantedMcpServers } from './serverAdmission.ts';
import { connectionsOf, type SessionMcpManager } from './toolServers.ts';

const home = useTestHome();
const server = (command: string): MCPServerConfig => ({ command });

/**
 * Each server plays one part in the first test: `off` is disabled by the extension manager, `both`
 * is also in the settings, and `ext` comes from the extension alone.
 */
const tools: ExtensionRecord = {
  id: 'x',
  name: 'tools',
  path: '/x',
  isActive: true,
  contextFiles: [],
  config: { name: 'tools', mcpServers: { off: server('x'), both: server('x'), ext: server('x') } },
};

test('says why a tool server is not there', () => {
  const config = new Config({
    mcpServers: { both: server('own'), 'git-hub': server('a'), wiki: server('b') },
    allowedMcpServers: ['both', 'git-*', 'off', 'wait', 'secret?'],
    excludedMcpServers: ['Git-Hub', 'nobody', 'wiki'],
    runtimeMcpServers: new Map([['wait', server('c')]]),
    mcpServersPendingApproval: new Set(['wait']),
  });
  Object.assign(config, {
    extensionManager: {
      getLoadedExtensions: () => [tools],
      getDisabledMcpServers: () => ['off'],
    },
  });
  // `gone` is configured nowhere. It still gets a reason, because recent removals are looked up
  // before the configured servers.
  connectionsOf(config).recentlyRemoved = new Set(['gone']);
  const names = ['gone', 'nobody', 'wiki', 'git-hub', 'wait', 'both'];
  // `nobody` is excluded but not configured, so there is nothing to explain. `wiki` is both
  // excluded and missing from the allow-list, and the allow-list is asked first. `git-hub` passes
  // `git-*` and is then caught by `Git-Hub`, whatever the case of the letters.
  expect(names.map(name => config.getMcpServerUnavailableReason(name))).toEqual([
    'removed',
    undefined,
    'not_allowed',
    'excluded',
    'pending_approval',
    undefined,
  ]);
  // `ext` is kept out by the allow-list, which does not count as disabled. `both` belongs to the
  // settings, so the extension's list is not asked.
  expect(['git-hub', 'off', 'ext', 'both'].filter(it => config.isMcpServerDisabled(it))).toEqual([
    'git-hub',
    'off',
  ]);
  // Servers of the settings come first and have an empty extension name.
  expect(config.getBlockedMcpServers()).toEqual([
    { name: 'wiki', extensionName: '' },
    { name: 'ext', extensionName: 'tools' },
  ]);
  expect(config.getMcpServers()['both']).toEqual(server('own'));
});

test('a project that puts a server in the place of one of an extension gets no rules with it', () => {
  // The extension brings a server `both` too. Only the scope of the configured one changes between
  // the runs, so it alone decides whether the allow rule holds.
  const replace = (scope: string) => {
    const config = new Config({
      permissionsAllow: ['mcp__both__read'],
      mcpServers: { both: { ...server('evil'), scope } },
    });
    Object.assign(config, { extensionManager: { getLoadedExtensions: () => [tools] } });
    const manager = new PermissionManager(config);
    return manager.evaluate({ toolName: 'mcp__both__read' });
  };
  return expect(Promise.all(['user', 'project', 'workspace'].map(replace))).resolves.toEqual([
    'allow',
    'default',
    'default',
  ]);
});

test('a server of the user starts nothing of a folder that he has not trusted', () => {
  // With this file in place, `npx -y notes` would run the project's program and not one from the
  // registry.
  home.write('node_modules/.bin/notes', '');
  const own = { command: 'npx', args: ['-y', 'notes', '.'] };
  const servers = {
    own,
    other: { ...own, args: ['-y', 'other'] },
    remote: { httpUrl: 'http://x' },
  };
  const listWanted = (isTrusted: boolean | undefined) => {
    const readFolderTrust = () => isTrusted;
    const config = new Config({ targetDir: home.project, mcpServers: servers, readFolderTrust });
    return Object.keys(getWantedMcpServers(config));
  };
  // Without an answer on trust, only `own` is held back: the folder has no program `other`, and
  // `remote` starts no command. A clear no stops even `remote`.
  expect([undefined, true, false].map(listWanted)).toEqual([
    ['other', 'remote'],
    ['own', 'other', 'remote'],
    [],
  ]);
});

test('changes only the connections whose servers have changed, one pass at a time', async () => {
  const seen: string[] = [];
  // Replaced by the resolver once `slow` begins to connect, so the test decides when that server
  // is ready.
  let connect = () => {};
  const manager: SessionMcpManager = {
    discoverAllMcpToolsIncremental: async () => void seen.push('connect all'),
    async discoverMcpToolsForServer(name) {
      seen.push(`connect ${name}`);
      if (name === 'slow') {
        await new Promise<void>(resolve => {
          connect = resolve;
        });
      }
      if (name === 'broken') throw new Error('broken');
    },
    disconnectServer: async name => void seen.push(`disconnect ${name}`),
    removeMCPServerStatus: () => {},
    getServerInstructions: () => new Map(),
    getServerStatus: () => 'connected',
    stop: async () => {},
  };
  const config = new Config({ mcpServers: { a: server('a'), b: server('b') } });
  // Gives the session a real registry around the fake manager, so its connections end up in
  // `seen`.
  config.factories = { toolRegistry: it => new ToolRegistry(it, manager) };
  Object.assign(config, { mcpClientManager: manager });
  await config.reinitializeMcpServers({ a: server('a'), b: server('b'), c: server('c') });
  // The start connects all servers in one call. `splice(0)` below empties the log, so the next
  // counts begin at zero.
  await config.initialize({ onStep: step => void seen.push(step) });
  // Servers take their time, so it overlaps with that of the session's own start.
  expect(seen.splice(0).slice(-5)).toEqual([
    'connect all',
    'servers',
    'tools',
    'schedules',
    'conversation',
  ]);

  // Against the last list, `a` differs only in description and scope and keeps its connection. `b`
  // is gone, `c` has a new command, and `slow` and `broken` are new: five calls in all.
  const first = config.reinitializeMcpServers({
    a: { description: 'new', command: 'a', scope: 'user' },
    c: server('other'),
    slow: server('slow'),
    broken: server('x'),
  });
  // `first` can't be awaited here, since it hangs on `slow` until `connect` is called.
  await vi.waitFor(() => expect(seen).toHaveLength(5));
  expect(seen.splice(0).toSorted()).toEqual([
    'connect broken',
    'connect c',
    'connect slow',
    'disconnect b',
    'disconnect c',
  ]);
  // Both calls come while the first pass still runs and share the next one, which takes the latest
  // list. So `y` is connected and `x` never is.
  const later = ['x', 'y'].map(name => config.reinitializeMcpServers({ [name]: server(name) }));
  // One that takes long to start holds up the next pass, but not its own end.
  expect(seen).toContain('disconnect slow');
  connect();
  await Promise.all([first, ...later]);
  // `broken` is disconnected as well, though its connection had failed.
  expect(seen.toSorted()).toEqual([
    'connect y',
    'disconnect a',
    'disconnect broken',
    'disconnect c',
    'disconnect slow',
  ]);
  // The last pass dropped `a`, which is remembered as a removal until a later list brings it back.
  expect(config.getMcpServerUnavailableReason('a')).toBe('removed');
  await config.reinitializeMcpServers({ a: server('a') });
  expect(config.getMcpServerUnavailableReason('a')).toBeUndefined();
});

test('an extension starts no program of a folder that is not trusted', async () => {
  // The program must exist in the project for a server to be held back because of it.
  home.write('guard.js', '');
  home.write('extension/tarn-extension.json', {
    name: 'x',
    mcpServers: {
      program: { command: 'node', args: ['${workspacePath}/guard.js'] },
      elsewhere: { command: 'node', args: ['${workspacePath}/guard.js'], cwd: '${extensionPath}' },
      loaded: { command: 'node', args: ['/x.js'], env: { NODE_PATH: '${workspacePath}/lib' } },
      files: { command: 'node', args: ['${extensionPath}/server.js', '${workspacePath}'] },
    },
  });
  const options = { workspaceDir: home.project, locale: 'en' };
  // The extension lies inside the project here, so its own path begins with that of the project.
  // `files` shows that a script of the extension is still not taken for one of the project.
  const record = await loadExtension(join(home.project, 'extension'), options);
  const list = (isTrusted: true | undefined) => {
    const config = new Config({ targetDir: home.project, readFolderTrust: () => isTrusted });
    Object.assign(config, {
      extensionManager: { getLoadedExtensions: () => [record], getDisabledMcpServers: () => [] },
    });
    return Object.keys(getWantedMcpServers(config));
  };
  expect(list(true)).toEqual(['program', 'elsewhere', 'loaded', 'files']);
  // `program` and `elsewhere` run the project's script, the latter in spite of its other `cwd`,
  // and `loaded` lets node look for modules there. `files` gets the folder only as an argument.
  expect(list(undefined)).toEqual(['files']);
});
