/**
 * Works on prompts as a front end does: streams each answer, runs the tools it asks for and sends
 * their results, until the turn is over. `node turns.mjs <plan as JSON>` prints one report for each
 * command. The settings are those of the environment.
 */
import { readFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Config } from '@tarn-code/core/config/config';
import type { ConfigParameters, ServiceFactories } from '@tarn-code/core/config/parameters';
import type { LlmClient } from '@tarn-code/core/engine/client/llmClient';
import type { TurnEndEvent, TurnEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { TurnKind } from '@tarn-code/core/engine/client/turnOptions';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { executeToolCalls } from '@tarn-code/core/engine/scheduler/testCalls';
import { generateSessionRecap } from '@tarn-code/core/engine/sideRequests/sessionRecap';
import { runSideQuery } from '@tarn-code/core/engine/sideRequests/sideQuery';
import { HookSystem } from '@tarn-code/core/hooks/hookSystem';
import type { HookOutput } from '@tarn-code/core/hooks/hookTypes';
import { MemoryManager } from '@tarn-code/core/memory/memoryManager';
import { ChatRecordingService } from '@tarn-code/core/sessions/recording/chatRecordingService';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';
import { TestTool, type TestToolBehaviour } from '@tarn-code/core/tools/base/testTools';
import { ToolRegistry } from '@tarn-code/core/tools/base/toolRegistry';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/**
 * Carries out the commands of a plan, one after another, on one client of one session, and prints
 * a report for each. The session gets its own tools, a recorder and, if the plan has them, hooks
 * and memories; these write what happens into module-level arrays that the reports share. Prompts
 * and retries go through work, which streams an answer into the report, runs the requested tools
 * and sends their results until an answer ends for another reason. Other commands call the client,
 * the config or a side request directly. An error ends up in the report, so the next command still
 * runs.
 */
export interface TurnPlan {
  commands: TurnCommand[];
  /** What the user's hooks answer, by event. */
  hooks?: Record<string, HookOutput>;
  /** An earlier session that this one goes on with. */
  resumed?: SaidEarlier[];
  parameters?: Pick<ConfigParameters, 'interactive' | 'approvalMode' | 'maxSessionTurns'>;
  /** Memories that are found, and after how long. */
  memory?: { text: string; afterMs: number };
}

/**
 * What a plan has to give of an earlier record; toRecord fills in the rest.
 */
type SaidEarlier = Pick<ChatRecord, 'type' | 'message' | 'subtype' | 'systemPayload'>;

export type TurnCommand =
  | { do: 'prompt'; text: string; stopReadingAt?: TurnEvent['type'] }
  /** A prompt whose work is cancelled while the first tools run. */
  | { do: 'cancelledPrompt'; text: string }
  /** Takes back what a failed prompt left and sends it again. */
  | { do: 'retry' }
  | { do: 'changeFolder'; to: string }
  | { do: 'clear' }
  | { do: 'recap' }
  | { do: 'ask'; schema?: Record<string, unknown>; model?: string }
  /** Signs in again, at the other endpoint. */
  | { do: 'switchModel'; id: string; baseUrl?: string };

export interface TurnReport {
  shown: string;
  /** Types of all events but texts and thoughts, over all answers. */
  events: string[];
  toolsRun: string[];
  end?: TurnEndEvent;
  result?: unknown;
  error?: string;
  /** What the transcript got as prompts of the user. */
  recorded: string[];
  hooksFired: string[];
}

const plan: TurnPlan = JSON.parse(process.argv[2] ?? '{}');
/**
 * Reports hold this array and the one of the hooks themselves, not copies, so each line printed
 * shows all since the start: after two prompts the second report lists both.
 */
const recorded: string[] = [];
const hooksFired: string[] = [];
let toolsRun: string[] = [];
let prompts = 0;
let lastPrompt = '';

/**
 * The factories in createConfig read the plan and fill the arrays above, so those have to exist
 * before this call.
 */
const config = await createConfig();
await config.refreshAuth('openai', true);
await config.initialize();
const client = getClient();
for (const command of plan.commands) {
  const report: TurnReport = { shown: '', events: [], toolsRun: [], recorded, hooksFired };
  // The tools push to the module's variable. Pointing it at the array of the new report makes
  // their names appear under the command that runs them.
  toolsRun = report.toolsRun;
  try {
    report.result = await run(command, report);
  } catch (error) {
    report.error = getErrorMessage(error);
  }
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
await config.shutdown();

function run(command: TurnCommand, report: TurnReport): Promise<unknown> {
  // Nobody aborts this one; it serves the side requests. Prompts get a controller of their own in
  // work.
  const { signal } = new AbortController();
  switch (command.do) {
    case 'prompt':
      prompts++;
      lastPrompt = command.text;
      return work(command.text, 'prompt', report, command.stopReadingAt);
    case 'cancelledPrompt':
      prompts++;
      return work(command.text, 'prompt', report, undefined, true);
    case 'retry':
      // Comes before the sending, as the same text is about to enter the history again. The
      // counter stays as it is, so a retry has the prompt id of the prompt before it. The text is
      // that of the last plain prompt, since a cancelled one does not store its own.
      client.stripOrphanedUserEntriesFromHistory();
      return work(lastPrompt, 'retry', report);
    case 'changeFolder':
      return client.addWorkingDirectoryChangedContext(config.getTargetDir(), command.to);
    case 'clear':
      return client.resetChat();
    case 'recap':
      return generateSessionRecap(config, signal);
    case 'ask': {
      const { schema, model } = command;
      const question = {
        purpose: 'test',
        model,
        abortSignal: signal,
        maxAttempts: 2,
        contents: [{ role: 'user' as const, parts: [{ text: 'A side question' }] }],
      };
      // Without a schema the key is left out altogether instead of being passed as undefined.
      return schema
        ? runSideQuery(config, { ...question, schema })
        : runSideQuery(config, question);
    }
    case 'switchModel':
      return config.switchModel('openai', command.id, { baseUrl: command.baseUrl });
  }
}

async function work(
  text: string,
  kind: TurnKind,
  report: TurnReport,
  stopReadingAt?: TurnEvent['type'],
  isCancelled = false,
): Promise<void> {
  const cancellation = new AbortController();
  const { signal } = cancellation;
  // The second prompt of session s gets s########2, and all rounds of its turn share that id.
  const promptId = `${config.getSessionId()}########${prompts}`;
  let message: PartUnion = text;
  for (;;) {
    const calls: ToolCallRequestInfo[] = [];
    for await (const event of client.sendMessageStream(message, signal, { promptId, kind })) {
      if (event.type === 'content') report.shown += event.value;
      else if (event.type !== 'thought') report.events.push(event.type);
      if (event.type === 'tool_call') calls.push(event.value);
      // Each round overwrites the end of the one before, so the report keeps the last.
      if (event.type === 'turn_end') report.end = event;
      // Leaving the loop closes the stream. The rest of the answer stays unread, and tools it has
      // already asked for do not run.
      if (event.type === stopReadingAt) return;
    }
    if (report.end?.reason !== 'tool_calls') return;
    const results = await executeToolCalls(config, calls, signal);
    message = results.flatMap(({ response }) => response.responseParts);
    // From the second round on the message carries results, not words of the user, and the client
    // is told so.
    kind = 'tool_results';
    // The abort follows the results of the first round, so the next request is made with these
    // results and a signal that is already aborted.
    if (isCancelled) cancellation.abort();
  }
}

function getClient(): LlmClient {
  const it = config.getLlmClient();
  if (!it) throw new Error('The session has no client.');
  return it;
}

function createConfig(): Promise<Config> {
  const { hooks, memory, resumed } = plan;
  const factories: ServiceFactories = {
    toolRegistry: createTools,
    chatRecordingService: createRecorder,
    ...(hooks && {
      hookSystem: session => {
        // An event has hooks exactly when the plan names it, and its answer is the output written
        // there.
        const hasHooksForEvent = (event: string) => event in hooks;
        const answerRequest: HookSystem['answerRequest'] = async ({ eventName, input }) => {
          hooksFired.push(`${eventName} ${JSON.stringify(input)}`);
          return { type: 'hook-execution-response', success: true, output: hooks[eventName] };
        };
        // The two functions become properties of the object itself and so take precedence over the
        // methods of the class; the rest of the hook system works as usual.
        return Object.assign(new HookSystem(session), { hasHooksForEvent, answerRequest });
      },
    }),
    ...(memory && {
      memoryManager: session => {
        const recallRelevantMemories = async () => {
          // Lets a plan choose whether the memories are there early or come late in the turn.
          await delay(memory.afterMs);
          const selectedDocs = [{ filePath: 'memory.md', mtimeMs: 0 }];
          return { strategy: 'test', selectedDocs, prompt: memory.text };
        };
        return Object.assign(new MemoryManager(session), { recallRelevantMemories });
      },
    }),
  };
  // Without earlier records this is undefined, and the session starts with none.
  const resumedSessionData = resumed && {
    conversation: { sessionId: 'earlier', startTime: '', messages: resumed.map(toRecord) },
    lastCompletedUuid: null,
  };
  const parameters = { ...plan.parameters, factories, resumedSessionData };
  return loadCliConfig(loadSettings(), {}, { parameters });
}

function toRecord(said: SaidEarlier, index: number): ChatRecord {
  // Links the records into one chain by their index: the first has the id 0 and no parent, the
  // second the id 1 and the parent 0.
  const parentUuid = index > 0 ? `${index - 1}` : null;
  const base = { sessionId: 'earlier', timestamp: '', cwd: '', version: '' };
  return { uuid: `${index}`, parentUuid, ...base, ...said };
}

function createTools(it: Config): NonNullable<Config['toolRegistry']> {
  const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(it);
  // Reading a file is real, so its content reaches the model. Editing and running a command give
  // fixed texts and touch nothing.
  const tools: Record<string, TestToolBehaviour['run']> = {
    read_file: args => readFile(resolve(it.getTargetDir(), String(args['file_path'])), 'utf8'),
    edit: async () => 'Changed.',
    run_shell_command: async () => 'All tests pass.',
    fail: async () => ({
      llmContent: '',
      returnDisplay: '',
      error: { message: 'It is broken.' },
    }),
    // As when a tool server comes up while the agent works.
    connect: async () => {
      // The tool has to be in the registry before the client is told to set its tools anew.
      registry.registerTool(createServerTool());
      await it.getLlmClient()?.setTools();
      return 'Connected.';
    },
  };
  for (const [name, execute] of Object.entries(tools)) {
    const behaviour: TestToolBehaviour = {
      run: async (...given) => {
        // Noted before the tool runs, so one that fails is listed, too.
        toolsRun.push(name);
        return (await execute?.(...given)) ?? '';
      },
    };
    registry.registerTool(new TestTool(name, behaviour));
  }
  return registry;
}

function createServerTool(): TestTool {
  // Adds to a test tool the fields that mark it as one of a server, and asks for it to be
  // deferred. Its fully qualified form is the tool itself, so it keeps the name lookup.
  return new (class ServerTool extends TestTool {
    readonly serverName = 'library';
    readonly serverToolName = 'lookup';
    readonly permissionAliases: readonly string[] = [];
    override readonly shouldDefer = true;

    asFullyQualifiedTool(): ServerTool {
      return this;
    }
  })('lookup');
}

function createRecorder(session: Config): ChatRecordingService {
  const recorder = new ChatRecordingService(session, { writerLeaseRequired: false });
  // Takes the place of the recorder's own method, so the prompts go to the array instead. Parts
  // are joined by line breaks, and a part without text leaves an empty line.
  recorder.recordUserMessage = message => {
    const parts = typeof message === 'string' ? [{ text: message }] : message;
    recorded.push(parts.map(part => part.text).join('\n'));
  };
  return recorder;
}
