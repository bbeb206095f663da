/**
 * Builds a `Config` as the program does, from the settings of its home and project folder and from
 * arguments, runs one scenario on it and prints what it saw as JSON. The process ends by itself, or
 * something was left running: `node config.mjs <scenario> [options...]`.
 */
import { parseArgs } from 'node:util';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Config } from '@tarn-code/core/config/config';
import type { ServiceFactories } from '@tarn-code/core/config/parameters';
import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
import type { McpClientManager } from '@tarn-code/core/mcp/mcpClientManager';
import { ToolRegistry } from '@tarn-code/core/tools/base/toolRegistry';

const [scenario = '', ...options] = process.argv.slice(2);
const events: string[] = [];

const scenarios: Record<string, () => Promise<object>> = {
  async state() {
    return readState(await createConfig());
  },

  /** Tool servers that answer only when the start is over. */
  async 'slow-servers'() {
    // The executor of a promise runs at once, so `answer` is already the real resolver when the
    // next statement is reached. The empty function only satisfies the type checker.
    let answer = () => {};
    const answered = new Promise<void>(resolve => {
      answer = resolve;
    });
    // One object serves as the manager and stands behind the registry, so discovery waits for the
    // same promise whichever of the two asks for it.
    const servers = slowToolServers(answered);
    const config = await createConfig({
      mcpClientManager: () => servers as Partial<McpClientManager> as McpClientManager,
      toolRegistry: it => new ToolRegistry(it, servers),
      llmClient: () => recordingClient(),
    });
    // Two calls at the same time, then a third after both have completed, show how often the
    // client and the tools are really set up.
    await Promise.all([config.initialize(), config.initialize()]);
    const third = await messageOf(config.initialize());
    // A copy, because `events` goes on growing. The word "discovered" can't be in it, as discovery
    // waits for `answer()`, which is called only afterwards.
    const before = [...events];
    answer();
    // Waiting for the servers before the shutdown lets `after` show what the late discovery has
    // added.
    await config.waitForMcpReady();
    await config.shutdown();
    return { ...readState(config), third, before, after: events };
  },

  async 'failing-service'() {
    const config = await createConfig({
      hookSystem: it => {
        // The timer is handed over as an owned resource before the error is thrown. It would keep
        // the process alive unless its release is called, which is what `running` makes visible: a
        // live interval is listed as "Timeout".
        const timer = setInterval(() => {}, 1_000);
        it.addOwnedResource({ name: 'timer', release: () => clearInterval(timer) });
        throw new Error('hooks are broken');
      },
    });
    // Both calls run at once, and each failure becomes a text, so the result shows what either
    // caller was told.
    const failures = await Promise.all([config.initialize(), config.initialize()].map(messageOf));
    await config.shutdown();
    // What keeps a process from its end.
    const running = process.getActiveResourcesInfo().filter(name => name === 'Timeout');
    return { failures, isInitialized: config.isInitialized(), running };
  },
};

/**
 * Chosen by the first argument; an unknown name fails before any configuration is built.
 */
const run = scenarios[scenario];
if (!run) throw new Error(`Unknown scenario "${scenario}".`);
process.stdout.write(`${JSON.stringify(await run())}\n`);

function createConfig(factories?: ServiceFactories): Promise<Config> {
  // Parsing is strict, so an option that isn't listed here throws. One that is left out stays
  // undefined in `argv`.
  const { values } = parseArgs({
    args: options,
    options: {
      'max-wall-time': { type: 'string' },
      'mcp-config': { type: 'string' },
      'approval-mode': { type: 'string' },
      model: { type: 'string' },
    },
  });
  const argv = {
    maxWallTime: values['max-wall-time'],
    mcpConfig: values['mcp-config'],
    approvalMode: values['approval-mode'],
    model: values.model,
  };
  // Without factories, as in `state`, undefined is passed on.
  return loadCliConfig(loadSettings(), argv, { parameters: { factories } });
}

/**
 * The null values matter: JSON leaves out a key whose value is undefined, and the reader could not
 * tell an unset value from a missing one.
 */
function readState(config: Config): object {
  return {
    approvalMode: config.getApprovalMode(),
    trusted: config.isTrustedFolder() ?? null,
    maxWallTimeSeconds: config.getMaxWallTimeSeconds(),
    mcpServers: Object.keys(config.getMcpServers()),
    model: config.getModel(),
    directories: config.getWorkspaceContext().getDirectories(),
    projectHooks: config.getProjectHooks() ?? null,
    warnings: config.getWarnings(),
  };
}

/**
 * Only the discovery of all servers waits. The other methods return at once, so neither a status
 * query nor the shutdown hangs on a server that has not answered.
 */
function slowToolServers(answered: Promise<void>) {
  return {
    async discoverAllMcpToolsIncremental() {
      await answered;
      events.push('discovered');
    },
    async discoverMcpToolsForServer() {},
    async disconnectServer() {},
    removeMCPServerStatus() {},
    getServerInstructions: () => new Map<string, string>(),
    getServerStatus: () => 'connecting',
    async stop() {},
  };
}

function recordingClient(): LlmClient {
  // Holds just the two methods whose calls are recorded. The cast hides that from the compiler, so
  // a start that calls another method of the client fails with a TypeError.
  const client: Partial<LlmClient> = {
    initialize: async () => void events.push('client'),
    setTools: async () => void events.push('tools'),
  };
  return client as LlmClient;
}

/**
 * Turns an outcome into a text, empty on success. It never rejects, so `Promise.all` over several
 * of these waits for every one instead of stopping at the first failure.
 */
async function messageOf(run: Promise<unknown>): Promise<string> {
  try {
    await run;
    return '';
  } catch (error) {
    return String(error instanceof Error ? error.message : error);
  }
}
