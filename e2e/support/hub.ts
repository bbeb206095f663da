/**
 * An interactive session without its screen: it announces itself, follows its files and does what
 * comes in, one JSON command a line, with one JSON report for each: `node hub.mjs [session id]`.
 */
import { createInterface } from 'node:readline';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { startWatchers } from '@tarn-code/cli/config/watchers/startWatchers';
import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
import type { TurnKind } from '@tarn-code/core/engine/client/turnOptions';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { executeToolCalls } from '@tarn-code/core/engine/scheduler/testCalls';
import type { McpClientManager } from '@tarn-code/core/mcp/mcpClientManager';
import type { SessionMcpManager } from '@tarn-code/core/mcp/toolServers';
import { changeWorkingDirectory } from '@tarn-code/core/sessions/lifecycle/changeFolder';
import { ToolRegistry } from '@tarn-code/core/tools/base/toolRegistry';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { registerBuiltinTools } from '@tarn-code/core/tools/builtinTools';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/**
 * `do` selects the case in `run`, and the other fields are that case's arguments.
 */
export type HubCommand =
  | { do: 'prompt'; text: string }
  /** Answers at once, while the turn goes on. */
  | { do: 'startPrompt'; text: string }
  | { do: 'waitForPrompt' }
  | { do: 'cd'; folder: string }
  | { do: 'mode'; mode: ApprovalMode }
  | { do: 'savePlan'; text: string }
  | { do: 'loadPlan' }
  | { do: 'remindOf'; text: string }
  | { do: 'state' }
  | { do: 'end' };

/**
 * `JSON.stringify` drops undefined fields, so a command without a result is answered with `{}`.
 */
export interface HubReport {
  result?: unknown;
  error?: string;
}

/** What the tool servers were told, and what the user was shown. */
const servers: string[] = [];
const notices: string[] = [];
const [resume] = process.argv.slice(2);

const toolServers = recordingServers();
const settings = loadSettings();
const config = await loadCliConfig(
  settings,
  { resume },
  {
    parameters: {
      interactive: true,
      approvalMode: ApprovalMode.YOLO,
      factories: {
        // The registry below gets the same object, so whatever either of them asks of the servers
        // ends up in the one list `servers`.
        mcpClientManager: () => toolServers as McpClientManager,
        toolRegistry: async it => {
          const registry = new ToolRegistry(it, toolServers);
          await registerBuiltinTools(it, registry);
          return registry;
        },
      },
    },
  },
);
config.announceSession();
await startWatchers(
  { config, settings, args: {} },
  { notify: (kind, text) => notices.push(`${kind}: ${text}`) },
);
await config.refreshAuth('openai', true);
await config.initialize();
config.hydrateSessionRestoreFileHistory();
config.finalizeSessionRestore();
// This line answers no command: a reader must take it off first, or every later report is matched
// to the wrong command. It also gives the id with which the session can be resumed.
report({ result: config.getSessionId() });

/**
 * A resumed session counts on from 100, so its first prompt is number 101 and does not take an id
 * that a new session gave to one of its first hundred prompts.
 */
let prompts = config.getResumedSessionData() ? 100 : 0;
/**
 * Already resolved, so `waitForPrompt` before any `startPrompt` answers at once.
 */
let running: Promise<unknown> = Promise.resolve();
// The next command is taken up only after the report for this one, so reports come in the order of
// the commands.
for await (const line of createInterface({ input: process.stdin })) {
  const command: HubCommand = JSON.parse(line);
  try {
    report({ result: await run(command) });
  } catch (error) {
    report({ error: getErrorMessage(error) });
  }
  if (command.do === 'end') break;
}

async function run(command: HubCommand): Promise<unknown> {
  switch (command.do) {
    case 'prompt':
      return work(command.text);
    case 'startPrompt':
      // Not awaited, so the loop can take further commands during the turn. `waitForPrompt` later
      // gives the text or the error of the turn started last.
      running = work(command.text);
      return undefined;
    case 'waitForPrompt':
      return running;
    case 'cd':
      return changeWorkingDirectory(config, command.folder);
    case 'mode':
      return config.setApprovalMode(command.mode);
    case 'savePlan':
      return config.savePlan(command.text);
    case 'loadPlan':
      return config.loadPlan();
    case 'remindOf':
      return config.setActiveTodoReminder(getPromptId(), command.text);
    case 'state':
      await config.waitForMcpReady();
      // `splice(0)` hands over the entries and empties the list, so each `state` tells only what
      // has happened since the one before.
      return {
        servers: servers.splice(0),
        notices: notices.splice(0),
        cwd: process.cwd(),
        directories: config.getWorkspaceContext().getDirectories(),
        hasStopHooks: config.hasHooksForEvent('Stop'),
      };
    case 'end':
      await config.shutdown();
      process.stdin.destroy();
      return undefined;
  }
}

/** Gives what the user sees. */
async function work(text: string): Promise<string> {
  prompts++;
  // Taken once, so all rounds of this turn carry the same id even if another prompt raises the
  // counter meanwhile.
  const promptId = getPromptId();
  const { signal } = new AbortController();
  let kind: TurnKind = 'prompt';
  let message: PartUnion = text;
  let shown = '';
  // Each pass sends one message to the model. If the answer to "list the files" holds a tool call,
  // the call is run and its response parts become the next message, sent as `tool_results`. The
  // first answer without calls ends the turn, and the text of all passes is returned as one
  // string.
  for (;;) {
    const calls: ToolCallRequestInfo[] = [];
    for await (const event of getClient().sendMessageStream(message, signal, { promptId, kind })) {
      if (event.type === 'content') shown += event.value;
      if (event.type === 'tool_call') calls.push(event.value);
      // Leaves the turn at once: the text gathered so far is lost, and calls collected in this
      // pass are not run.
      if (event.type === 'error') throw new Error(event.value.error.message);
    }
    if (calls.length === 0) return shown;
    const results = await executeToolCalls(config, calls, signal);
    message = results.flatMap(({ response }) => response.responseParts);
    kind = 'tool_results';
  }
}

function getPromptId(): string {
  // The third prompt of session `abc` gets `abc########3`. `remindOf` uses this too, so its
  // reminder goes to the prompt begun last.
  return `${config.getSessionId()}########${prompts}`;
}

function getClient(): LlmClient {
  const client = config.getLlmClient();
  if (!client) throw new Error('The session has no client.');
  return client;
}

/**
 * Connects to nothing: requests to connect or disconnect are only noted, and every server counts
 * as connected. `void` turns the number that `push` returns into undefined.
 */
function recordingServers(): SessionMcpManager {
  return {
    discoverAllMcpToolsIncremental: async it =>
      void servers.push(`connect all: ${Object.keys(it.getMcpServers())}`),
    discoverMcpToolsForServer: async name => void servers.push(`connect ${name}`),
    disconnectServer: async name => void servers.push(`disconnect ${name}`),
    removeMCPServerStatus() {},
    getServerInstructions: () => new Map(),
    getServerStatus: () => 'connected',
    async stop() {},
  };
}

function report(value: HubReport): void {
  process.stdout.write(`${JSON.stringify(value)}\n`);
}
