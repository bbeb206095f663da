/*
 * Runs real Config objects against small hand-made managers and clients, and checks what they say
 * about tool servers, skills, language servers, arenas and team memory. `createConfig` and the
 * `tools` extension serve the tool server and skill tests, while the other tests build a Config of
 * their own. Where the order or number of calls matters, the hand-made objects write each call
 * into an array that the test compares at the end.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, expect, test, vi } from 'vitest';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { Config } from '../config.ts';
import { deriveConfig } from '../derivedConfig.ts';
import type { ConfigParameters } from '../parameters.ts';
import type { ExtensionRecord, LspClient, McpClientManager } from '../services.ts';

useTestHome();
const server = (command: string): MCPServerConfig => ({ command });

function createConfig(parameters: ConfigParameters = {}, records: ExtensionRecord[] = []): Config {
  const config = new Config(parameters);
  config.extensionManager = {
    getLoadedExtensions: () => records,
    addMutationListener: () => () => {},
    // Answers the same for whichever extension is asked, so 'off' counts as disabled without being
    // in any exclusion list.
    getDisabledMcpServers: () => ['off'],
    // 'quiet' is off by default, while 'refused' is on by default but turned off by the workspace.
    // For the others null leaves the decision to the default.
    getExtensionSkillState: (_id, name) => ({
      defaultEnabled: name !== 'quiet',
      workspaceEnabled: name === 'refused' ? false : null,
    }),
  };
  return config;
}

/**
 * The three servers take different paths: 'both' is also declared in the settings, 'off' is
 * disabled by the extension manager, and 'ext' is missing from the allow-list.
 */
const tools: ExtensionRecord = {
  id: 'x',
  name: 'tools',
  path: '/x',
  isActive: true,
  contextFiles: [],
  config: { name: 'tools', mcpServers: { off: server('x'), both: server('x'), ext: server('x') } },
  skills: ['build', 'quiet', 'refused', 'wanted'].map(name => ({ name, filePath: `/x/${name}` })),
};

test('says why a tool server is not there', () => {
  const config = createConfig(
    {
      mcpServers: { both: server('own'), 'git-hub': server('a'), wiki: server('b') },
      allowedMcpServers: ['both', 'git-*', 'off', 'wait', 'secret?'],
      excludedMcpServers: ['git-hub', 'nobody', 'wiki'],
      runtimeMcpServers: new Map([['wait', server('c')]]),
      mcpServersPendingApproval: new Set(['wait']),
    },
    [tools],
  );
  config.recentlyRemovedMcpServers = new Set(['gone']);
  const names = ['gone', 'nobody', 'wiki', 'git-hub', 'wait', 'both'];
  // 'nobody' is excluded but declared nowhere, so there is no reason to give. 'wiki' is excluded
  // as well, but the allow-list is asked first. 'git-hub' passes the allow-list through 'git-*'
  // and is then stopped by the exclusion.
  expect(names.map(name => config.getMcpServerUnavailableReason(name))).toEqual([
    ...['removed', undefined, 'not_allowed', 'excluded', 'pending_approval', undefined],
  ]);
  // 'ext' is kept out by the allow-list, yet it does not count as disabled: the two questions are
  // separate.
  expect(['git-hub', 'off', 'ext', 'both'].filter(it => config.isMcpServerDisabled(it))).toEqual([
    'git-hub',
    'off',
  ]);
  // 'off' is allowed, so it is not listed here although it is disabled.
  expect(config.getBlockedMcpServers()).toEqual([
    { name: 'wiki', extensionName: '' },
    { name: 'ext', extensionName: 'tools' },
  ]);
  expect(config.getMcpServers()['both']).toEqual(server('own'));
});

test('changes only the connections whose servers have changed, one pass at a time', async () => {
  const seen: string[] = [];
  let connect = () => {};
  const manager: McpClientManager = {
    discoverAllMcpToolsIncremental: async () => {},
    async discoverMcpToolsForServer(name) {
      seen.push(`connect ${name}`);
      // Holds the first pass open until the test calls `connect`, so that further requests arrive
      // while it is still running.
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
  config.factories = { toolRegistry: it => new ToolRegistry(it, manager) };
  await config.reinitializeMcpServers({ a: server('a'), b: server('b'), c: server('c') });
  await config.initialize();
  // The full discovery above records nothing, so this says only that no server was connected or
  // disconnected singly.
  expect(seen).toEqual([]);

  // Compared with the set before, 'a' differs only in description and scope and keeps its
  // connection. 'b' is gone, 'c' has another command and must reconnect, 'slow' and 'broken' are
  // new. That makes three connects and two disconnects.
  const first = config.reinitializeMcpServers({
    a: { description: 'new', command: 'a', scope: 'user' },
    c: server('other'),
    slow: server('slow'),
    broken: server('x'),
  });
  await vi.waitFor(() => expect(seen).toHaveLength(5));
  // Both requests come while 'slow' still blocks the first pass.
  const later = ['x', 'y'].map(name => config.reinitializeMcpServers({ [name]: server(name) }));
  // `splice(0)` also empties the log, so the next comparison sees only what happens from here on.
  // Sorting keeps the test independent of the order among servers.
  expect(seen.splice(0).toSorted()).toEqual([
    ...['connect broken', 'connect c', 'connect slow', 'disconnect b', 'disconnect c'],
  ]);
  connect();
  await Promise.all([first, ...later]);
  // There is no 'connect x': of the two waiting requests only the last is carried out. 'broken' is
  // disconnected like the others although its connection had failed.
  expect(seen.toSorted()).toEqual([
    ...['connect y', 'disconnect a', 'disconnect broken', 'disconnect c', 'disconnect slow'],
  ]);
  // The set with only 'y' left 'a' out, which marks it as removed until it is configured again.
  expect(config.getMcpServerUnavailableReason('a')).toBe('removed');
  await config.reinitializeMcpServers({ a: server('a') });
  expect(config.getMcpServerUnavailableReason('a')).toBeUndefined();
});

test.each([
  ['build', 'extension', true],
  ['quiet', 'extension', false],
  ['refused', 'extension', false],
  ['wanted', 'extension', true],
  ['unknown', 'extension', false],
  [' Off ', 'project', false],
  ['on', 'project', true],
])('skill %j of level %s is enabled: %s', (name, level, expected) => {
  const parameters = {
    disabledSkillNames: ['off'],
    // 'unknown' is asked for here, but the extension has no such skill, so it stays off.
    enabledSkillNamesProvider: () => ['wanted', 'unknown'],
  };
  const skill = { name, level, extensionName: 'tools', filePath: `/x/${name}` };
  expect(createConfig(parameters, [tools]).isSkillEnabled(skill)).toBe(expected);
  // With its extension inactive no extension skill is enabled, whereas project skills keep their
  // result.
  const inactive = createConfig(parameters, [{ ...tools, isActive: false }]);
  expect(inactive.isSkillEnabled(skill)).toBe(expected && level !== 'extension');
});

test('tells how the language servers are, also after a reload', async () => {
  const config = new Config();
  expect(config.getLspStatusSnapshot()).toMatchObject({ enabled: false, servers: [] });
  config.lspEnabled = true;
  expect(config.getLspStatusSnapshot().initializationError).toBe('LSP client is not initialized');
  let failure: Error | undefined;
  const client: LspClient = {
    // The client has no `getStatusSnapshot`, which is why the snapshot below carries
    // `statusUnavailable`.
    getServerStatus: () => [],
    async reinitialize() {
      if (failure) throw failure;
      return { reconcile: { failed: ['go', 'rust'] } };
    },
  };
  config.setLspClient(client);
  await config.reinitializeLsp();
  expect(config.getLspStatusSnapshot()).toMatchObject({
    statusUnavailable: true,
    initializationError: 'LSP reload partially failed: go, rust',
  });
  failure = new Error('stopped');
  // The error reaches the caller and also stays behind for the next snapshot.
  await expect(config.reinitializeLsp()).rejects.toThrow('stopped');
  expect(config.getLspStatusSnapshot().initializationError).toBe('stopped');
});

test.each([
  [true, true, 'all'],
  [false, true, 'processes'],
  [false, false, 'all'],
])('an arena is cleaned up (forced: %s, to be kept: %s): %s', async (force, isKept, expected) => {
  const cleaned: string[] = [];
  const config = new Config({ agentsSettings: { arena: { preserveArtifacts: isKept } } });
  config.setArenaManager({
    cleanup: async () => void cleaned.push('all'),
    cleanupRuntime: async () => void cleaned.push('processes'),
  });
  await expect(deriveConfig(config).cleanupArenaRuntime(force)).rejects.toThrow('Derived Configs');
  await config.cleanupArenaRuntime(force);
  // The first call has let go of the manager, so the second adds nothing to `cleaned`.
  await config.cleanupArenaRuntime(force);
  expect(cleaned).toEqual([expected]);
});

afterEach(() => vi.unstubAllEnvs());

// '0' and '1' overrule the setting, and 'true' is neither, so the setting decides. Bare mode and a
// provisional workspace win even over '1'.
test.each([
  [{ enableTeamMemorySync: true }, undefined, true],
  [{ enableTeamMemorySync: true }, '0', false],
  [{}, '1', true],
  [{}, 'true', false],
  [{ bareMode: true }, '1', false],
  [{ provisionalWorkspace: true }, '1', false],
])('team memory is synced with %j and %j: %s', (parameters, variable, expected) => {
  vi.stubEnv('TARN_CODE_MEMORY_TEAM_SYNC', variable);
  expect(new Config(parameters).getTeamMemorySyncEnabled()).toBe(expected);
});
