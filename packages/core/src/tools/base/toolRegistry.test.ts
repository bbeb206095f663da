import { describe, expect, test, vi } from 'vitest';
import type { DiscoveredMcpToolShape } from './discoveredTools.ts';
import { BaseDeclarativeTool, type ToolInvocation } from './toolBase.ts';
import { ToolRegistry, type ToolRegistryHost } from './toolRegistry.ts';

/**
 * Has just what the registry needs to list and declare a tool. A call that got as far as an
 * invocation would throw.
 */
class PlainTool extends BaseDeclarativeTool<object> {
  constructor(name: string, { defer = false, always = false } = {}) {
    super({
      name,
      description: `About ${name}`,
      kind: 'other',
      schema: { type: 'object' },
      shouldDefer: defer,
      alwaysLoad: always,
    });
  }

  protected createInvocation(): ToolInvocation {
    throw new Error('Nobody calls this tool.');
  }
}

/**
 * Goes by the server's own short name unless told otherwise. The full name, such as
 * `mcp__db__query`, is an alias for permissions from the start.
 */
class ServerTool extends PlainTool implements DiscoveredMcpToolShape {
  readonly serverName: string;
  readonly serverToolName: string;
  readonly permissionAliases: readonly string[];

  constructor(serverName: string, serverToolName: string, name = serverToolName) {
    super(name);
    this.serverName = serverName;
    this.serverToolName = serverToolName;
    this.permissionAliases = [`mcp__${serverName}__${serverToolName}`];
  }

  /**
   * Gives a new tool and leaves this one as it is, with the same server and short name but listed
   * under the full one.
   */
  asFullyQualifiedTool(): ServerTool {
    const name = `mcp__${this.serverName}__${this.serverToolName}`;
    return new ServerTool(this.serverName, this.serverToolName, name);
  }
}

function createRegistry({ disabled = [] as string[], visible = [] as string[] } = {}) {
  // Lives in the closure, so that the host's setter, the getter and `getExcluded` all see the same
  // list after a change.
  let excluded = ['other-*'];
  const host: ToolRegistryHost = {
    getDisabledTools: () => new Set(disabled),
    getVisibleTools: () => new Set(visible),
    getExcludedMcpServers: () => excluded,
    setExcludedMcpServers: servers => {
      excluded = servers;
    },
    getPromptRegistry: () => undefined,
    getResourceRegistry: () => undefined,
  };
  // Disconnecting fails each time, which lets the tests see what the registry has done in spite of
  // it.
  const manager = {
    discoverMcpToolsForServer: vi.fn(async () => {}),
    disconnectServer: vi.fn(async () => {
      throw new Error('still busy');
    }),
    removeMCPServerStatus: vi.fn(),
    getServerInstructions: () => new Map<string, string>(),
    stop: async () => {},
  };
  return { registry: new ToolRegistry(host, manager), manager, getExcluded: () => excluded };
}

const sentNames = (registry: ToolRegistry, options?: { includeDeferred?: boolean }) =>
  registry.getFunctionDeclarations(options).map(({ name }) => name);

describe('names', () => {
  // Both are called `query`. The plain tool keeps the name, and the server's is listed as
  // `mcp__db__query`.
  test('a server tool gives way to a tool of the same name, unless its full name is disabled', () => {
    const { registry } = createRegistry();
    registry.registerTool(new PlainTool('query'));
    registry.registerTool(new ServerTool('db', 'query'));
    expect(registry.getAllToolNames()).toEqual(['query', 'mcp__db__query']);
  });

  // Disabling `query` takes out the plain tool but not the server's, which is registered under its
  // full name here. The last entry shows that spaces around a name don't matter.
  test.each(['query', 'mcp__db__query', ' mcp__db__query '])('disabled as %j', entry => {
    const { registry } = createRegistry({ disabled: [entry] });
    registry.registerTool(new ServerTool('db', 'query', 'mcp__db__query'));
    registry.registerFactory('query', async () => new PlainTool('query'));
    expect(registry.getAllToolNames()).toEqual(entry === 'query' ? ['mcp__db__query'] : ['query']);
  });
});

test('a built-in tool can be disabled by the name that people read', () => {
  const { registry } = createRegistry({ disabled: ['Bash'] });
  registry.registerFactory('run_shell_command', async () => new PlainTool('run_shell_command'));
  registry.registerTool(new PlainTool('read_file'));
  expect(registry.getAllToolNames()).toEqual(['read_file']);
});

describe('tools that are built on first use', () => {
  test('callers share one build; after a failure the next call tries again', async () => {
    const { registry } = createRegistry();
    // The first call throws at once instead of giving a rejected promise. Later calls fall back to
    // the function that builds the tool.
    const build = vi
      .fn(async () => new PlainTool('slow'))
      .mockImplementationOnce(() => {
        throw new Error('broken');
      });
    registry.registerFactory('slow', build);
    // The name is listed although nothing has been built yet.
    expect(registry.getAllToolNames()).toEqual(['slow']);
    await expect(registry.ensureTool('slow')).rejects.toThrow('broken');
    const [first, second] = await Promise.all([
      registry.ensureTool('slow'),
      registry.ensureTool('slow'),
    ]);
    expect(first).toBe(second);
    // Two missing tools would be equal as well, so this rules that out.
    expect(first).toBeDefined();
    // One call for the failure and one for both later callers together.
    expect(build).toHaveBeenCalledTimes(2);
  });

  test('a broken tool stops a strict start with the first failure, and only that', async () => {
    const { registry } = createRegistry();
    const fail = (message: string) => async () => {
      throw new Error(message);
    };
    registry.registerFactory('a', fail('first'));
    registry.registerFactory('b', fail('second'));
    registry.registerFactory('c', async () => new PlainTool('c'));
    await expect(registry.warmAll({ strict: true })).rejects.toThrow('first');
    // The failures of `a` and `b` don't keep `c` from being built.
    expect(registry.getTool('c')).toBeDefined();
    // The same broken factories must not make a start fail that isn't strict.
    await registry.warmAll();
  });
});

describe('tools that are held back', () => {
  test('are sent once something reveals them, in an order that never changes', async () => {
    const { registry } = createRegistry({ visible: ['seen'] });
    // Registered out of order on purpose, with `b` and `B` to show how case is sorted.
    const tools = {
      b: {},
      late: { defer: true },
      always: { defer: true, always: true },
      seen: { defer: true },
      B: {},
    };
    for (const [name, options] of Object.entries(tools)) {
      registry.registerTool(new PlainTool(name, options));
    }
    registry.registerPermissionDeferredFactory('asked', async () => new PlainTool('asked'));
    await registry.warmAll();
    // Capitals come first, as in a plain comparison of strings. `always` and `seen` are sent
    // though deferred, the one by its own flag and the other because the host calls it visible.
    expect(sentNames(registry)).toEqual(['B', 'always', 'b', 'seen']);
    // `asked` is held back by the way it was registered, since the tool itself isn't deferred.
    expect(registry.getDeferredToolSummary().map(({ name }) => name)).toEqual(['asked', 'late']);
    registry.revealDeferredTool('late');
    // The revealed tool takes its sorted place and isn't appended at the end.
    expect(sentNames(registry)).toEqual(['B', 'always', 'b', 'late', 'seen']);
    // The five above and `asked`, which nothing has revealed.
    expect(sentNames(registry, { includeDeferred: true })).toHaveLength(6);
  });
});

describe('servers', () => {
  test('one that is disabled stays out even when it does not let go', async () => {
    const { registry, manager, getExcluded } = createRegistry();
    registry.registerTool(new ServerTool('db', 'query'));
    await expect(registry.disableMcpServer('db')).rejects.toThrow('still busy');
    // `other-1` is already covered by the pattern `other-*`, so the list below gains only `db`.
    await expect(registry.disableMcpServer('other-1')).rejects.toThrow('still busy');
    expect(registry.getAllToolNames()).toEqual([]);
    expect(getExcluded()).toEqual(['other-*', 'db']);
    // Once for each server, so the status goes even when disconnecting has failed.
    expect(manager.removeMCPServerStatus).toHaveBeenCalledTimes(2);
  });

  test('an agent gets the tools of the servers, and nothing else', () => {
    const parent = createRegistry().registry;
    parent.registerTool(new PlainTool('core'));
    parent.registerTool(new ServerTool('db', 'query'));
    const { registry } = createRegistry();
    registry.copyDiscoveredToolsFrom(parent);
    // The agent shares the very same tool object with its parent, and doesn't get a copy.
    expect(registry.getTool('query')).toBe(parent.getTool('query'));
    expect(registry.getAllToolNames()).toEqual(['query']);
  });
});
