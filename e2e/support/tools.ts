/**
 * Lets the model work with four small tools in a real session, until it asks for no more:
 * `node tools.mjs [--answer <outcome>]... [--abort-question] <prompt>...`. With answers there is
 * somebody who can be asked. Prints one line of JSON for each batch of calls.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Config } from '@tarn-code/core/config/config';
import { LlmChat } from '@tarn-code/core/engine/chat/llmChat';
import { getFunctionCalls, getResponseText } from '@tarn-code/core/engine/content/content';
import type { FunctionCall, PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { CoreToolScheduler } from '@tarn-code/core/engine/scheduler/coreToolScheduler';
import type { CompletedToolCall, ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type { ModifyContext } from '@tarn-code/core/ide/modifyWithEditor';
import { BaseDeclarativeTool, BaseToolInvocation } from '@tarn-code/core/tools/base/toolBase';
import { ToolRegistry } from '@tarn-code/core/tools/base/toolRegistry';
import {
  type ToolCallConfirmationDetails,
  type ToolCallRequestInfo,
  ToolConfirmationOutcome,
  type ToolResult,
} from '@tarn-code/core/tools/base/toolTypes';
import { resolvePath } from '@tarn-code/core/utils/paths/paths';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';

/**
 * Runs the prompts of the command line through a chat and a tool scheduler, with three slow reads
 * and a write that asks first. For each prompt, work sends a message, hands the calls of the
 * answer to the scheduler as one batch, waits for its completion callback, prints a report and
 * sends the results back, until an answer has no calls. Meanwhile the scheduler's updates reach
 * answerQuestions, which uses up the given answers. The peak of reads, the diffs and the finish
 * callback are shared variables of the current batch, so batches must run one after another.
 */
export interface BatchReport {
  /** How many reads ran at the same time. */
  mostReadsAtOnce: number;
  statuses: Array<CompletedToolCall['status']>;
  /** The diff of each question, in the order in which they were asked. */
  diffs: string[];
}

const { values: options, positionals: prompts } = parseArgs({
  allowPositionals: true,
  options: {
    answer: { type: 'string', multiple: true, default: [] },
    'abort-question': { type: 'boolean', default: false },
  },
});

/**
 * Shared by all slow reads. Three that overlap raise the count to 1, 2 and 3 and leave a peak of
 * 3; three in a row leave a peak of 1.
 */
let runningReads = 0;
let mostReadsAtOnce = 0;

class SlowReadTool extends BaseDeclarativeTool<object> {
  constructor(name: string) {
    super({ name, description: 'Reads slowly.', kind: 'read', schema: { type: 'object' } });
  }

  protected createInvocation(params: object): BaseToolInvocation<object> {
    return new SlowRead(params);
  }
}

class SlowRead extends BaseToolInvocation<object> {
  getDescription(): string {
    return 'Read slowly';
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    runningReads++;
    mostReadsAtOnce = Math.max(mostReadsAtOnce, runningReads);
    try {
      // The wait holds a read open long enough for others to overlap with it. An abort makes it
      // reject, and the finally block still lowers the count, so that a cancelled read is not
      // counted in the next batch.
      await delay(300, undefined, { signal });
    } finally {
      runningReads--;
    }
    return { llmContent: 'read', returnDisplay: 'read' };
  }
}

interface NoteParams {
  path: string;
  text: string;
}

class WriteNoteTool extends BaseDeclarativeTool<NoteParams> {
  private readonly config: Config;

  constructor(config: Config) {
    const properties = { path: { type: 'string' }, text: { type: 'string' } };
    const schema = { type: 'object', properties, required: ['path', 'text'] };
    super({
      name: 'write_note',
      displayName: 'WriteNote',
      description: 'Writes a file.',
      kind: 'edit',
      schema,
    });
    this.config = config;
  }

  /**
   * For changing the text in an editor: the file as it is stands against the proposed text, and
   * the outcome replaces the text in a copy of the parameters while the path stays.
   */
  getModifyContext(): ModifyContext<NoteParams> {
    return {
      getFilePath: ({ path }) => path,
      getCurrentContent: ({ path }) => readNote(this.config, path),
      getProposedContent: async ({ text }) => text,
      createUpdatedParams: (_old, text, params) => ({ ...params, text }),
    };
  }

  protected createInvocation(params: NoteParams): BaseToolInvocation<NoteParams> {
    return new WriteNote(params, this.config);
  }
}

class WriteNote extends BaseToolInvocation<NoteParams> {
  private readonly config: Config;

  constructor(params: NoteParams, config: Config) {
    super(params);
    this.config = config;
  }

  getDescription(): string {
    return `Write ${this.params.path}`;
  }

  override async getDefaultPermission(): Promise<'ask'> {
    return 'ask';
  }

  override async getConfirmationDetails(): Promise<ToolCallConfirmationDetails> {
    const { path, text } = this.params;
    // Read at the time of the question, so the diff compares with the file as it is then. A file
    // that cannot be read counts as empty, and the diff shows the whole text as new.
    const originalContent = await readNote(this.config, path);
    return {
      type: 'edit',
      title: this.getDescription(),
      fileName: path,
      filePath: resolvePath(this.config.getTargetDir(), path),
      fileDiff: createPatchSmart(path, originalContent, text, 'Current', 'Proposed'),
      originalContent,
      newContent: text,
      // The answer needs no work here, since the writing is done in execute.
      onConfirm: async () => {},
    };
  }

  async execute(): Promise<ToolResult> {
    const { path, text } = this.params;
    const file = resolvePath(this.config.getTargetDir(), path);
    const files = this.config.getFileSystemService();
    // A failed read gives undefined instead of an error, so a new file can be written. The
    // metadata of an existing file is handed back with the write.
    const before = await files?.readTextFile({ path: file }).catch(() => undefined);
    await files?.writeTextFile({ path: file, content: text, _meta: before?._meta });
    return { llmContent: 'written', returnDisplay: 'written' };
  }
}

/**
 * Gives an empty text when there is no file service, as well as when the read fails.
 */
async function readNote(config: Config, path: string): Promise<string> {
  const file = resolvePath(config.getTargetDir(), path);
  const read = config.getFileSystemService()?.readTextFile({ path: file });
  return (await read?.catch(() => undefined))?.content ?? '';
}

/**
 * A text that equals no outcome is dropped, because an empty list adds nothing to the flat one. If
 * none is left, the session is interactive only with --abort-question.
 */
const answers = options.answer.flatMap(
  text => Object.values(ToolConfirmationOutcome).find(outcome => outcome === text) ?? [],
);
const config = await loadCliConfig(
  loadSettings(),
  {},
  {
    parameters: {
      interactive: answers.length > 0 || options['abort-question'],
      factories: {
        toolRegistry: it => {
          const registry: NonNullable<Config['toolRegistry']> = new ToolRegistry(it);
          for (const name of ['read_a', 'read_b', 'read_c']) {
            registry.registerTool(new SlowReadTool(name));
          }
          registry.registerTool(new WriteNoteTool(it));
          return registry;
        },
        llmClient: undefined,
      },
    },
  },
);
await config.initialize();
await config.refreshAuth('openai', true);
const functionDeclarations = config.getToolRegistry()?.getFunctionDeclarations() ?? [];
const chat = new LlmChat(config, { tools: [{ functionDeclarations }] });

let abort = new AbortController();
let diffs: string[] = [];
/**
 * The scheduler is built once, but its callback looks this variable up at each completion. That
 * lets work put in the resolver of the current batch.
 */
let finish: (calls: CompletedToolCall[]) => void = () => {};
const scheduler = new CoreToolScheduler({
  config,
  getPreferredEditor: () => (answers.length > 0 ? 'vim' : undefined),
  onEditorClose: () => {},
  onToolCallsUpdate: answerQuestions,
  onAllToolCallsComplete: calls => finish(calls),
});
for (const prompt of prompts) {
  // An aborted signal stays aborted, so each prompt needs a controller of its own; otherwise one
  // aborted question would cancel the tools of all later prompts.
  abort = new AbortController();
  await work(prompt);
}
await config.shutdown();

async function work(prompt: string): Promise<void> {
  let message: PartUnion = prompt;
  for (;;) {
    const calls = await ask(message);
    if (calls.length === 0) return;
    mostReadsAtOnce = 0;
    diffs = [];
    // The resolver has to be in place before the batch is scheduled: the batch may be complete
    // before schedule returns, and its results would then go to an earlier resolver and leave the
    // wait below hanging.
    const finished = new Promise<CompletedToolCall[]>(resolve => {
      finish = resolve;
    });
    await scheduler.schedule(calls.map(toRequest), abort.signal);
    const completed = await finished;
    const statuses = completed.map(({ status }) => status);
    const report: BatchReport = { mostReadsAtOnce, statuses, diffs };
    process.stdout.write(`${JSON.stringify(report)}\n`);
    // The results of all calls go back together as one message, in the order in which the
    // scheduler gives them.
    message = completed.flatMap(({ response }) => response.responseParts);
  }
}

async function ask(message: PartUnion): Promise<FunctionCall[]> {
  const calls: FunctionCall[] = [];
  const request = { message, config: {} };
  for await (const event of chat.sendMessageStream(config.getModel(), request, 'tools########1')) {
    if (event.type !== 'chunk') continue;
    // The words of the model go to the error output, which leaves the standard output to the
    // reports.
    process.stderr.write(getResponseText(event.value) ?? '');
    calls.push(...(getFunctionCalls(event.value) ?? []));
  }
  return calls;
}

function toRequest(call: FunctionCall): ToolCallRequestInfo {
  // Missing fields become empty values, and an error in the arguments is passed on instead of
  // being thrown here.
  const { id = '', name = '', args = {}, argsError, wasOutputTruncated } = call;
  const origin = { isClientInitiated: false, prompt_id: 'tools########1' };
  return { callId: id, name, args, argsError, wasOutputTruncated, ...origin };
}

/** Each answer is given once, as a user gives it who has seen the diff. */
function answerQuestions(calls: ToolCall[]): void {
  for (const call of calls) {
    if (call.status !== 'awaiting_approval') continue;
    const { confirmationDetails: details } = call;
    if (options['abort-question']) abort.abort();
    const diff = details.type === 'edit' ? details.fileDiff : '';
    // Updates may show the same waiting call again, and without this check each would use up an
    // answer. Questions are told apart by their diff within a batch; those that are no edits share
    // the empty one.
    if (diffs.includes(diff)) continue;
    diffs.push(diff);
    const answer = answers.shift();
    // Once the answers are used up, a further question stays open.
    if (answer) void details.onConfirm(answer);
  }
}
