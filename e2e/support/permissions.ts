/**
 * Works on one prompt with the real tools while somebody answers its questions:
 * `node permissions.mjs <plan as JSON>`. Prints one line of JSON for each finished call.
 */
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { CoreToolScheduler } from '@tarn-code/core/engine/scheduler/coreToolScheduler';
import type { CompletedToolCall, ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type {
  ToolCallRequestInfo,
  ToolConfirmationOutcome,
  ToolConfirmationPayload,
} from '@tarn-code/core/tools/base/toolTypes';

/**
 * Answers are taken from the front across all rounds. With two answers and three questions, the
 * third question is cancelled.
 */
export interface PermissionPlan {
  approvalMode?: ApprovalMode;
  /** One for each question, in their order. */
  answers: Array<[ToolConfirmationOutcome, ToolConfirmationPayload?]>;
}

export interface CallReport {
  status: CompletedToolCall['status'];
  wasAsked: boolean;
  /** What the model got. */
  text: string;
}

const plan: PermissionPlan = JSON.parse(process.argv[2] ?? '{}');
const parameters = { interactive: true, approvalMode: plan.approvalMode };
const config = await loadCliConfig(loadSettings(), {}, { parameters });
await config.refreshAuth('openai', true);
await config.initialize();

/**
 * Holds call ids, while `answered` holds the question objects. One call can therefore get several
 * answers, but each question only one.
 */
const asked = new Set<string>();
/** A hook that changes a call may bring a second question about it. */
const answered = new WeakSet<object>();
/**
 * Is replaced in each round by the `resolve` of that round's promise.
 */
let finish: (calls: CompletedToolCall[]) => void = () => {};
const scheduler = new CoreToolScheduler({
  config,
  getPreferredEditor: () => undefined,
  onEditorClose: () => {},
  onToolCallsUpdate: answerQuestions,
  // Looks `finish` up when the calls are done. Passing `finish` itself would tie the scheduler to
  // the empty function from the start.
  onAllToolCallsComplete: calls => finish(calls),
});
const { signal } = new AbortController();
let message: PartUnion = 'Go on.';
// The first round sends the prompt, the later ones the results of the tools. It ends once the
// model asks for no tool.
for (let kind: 'prompt' | 'tool_results' = 'prompt'; ; kind = 'tool_results') {
  const requests = await receiveCalls(kind);
  if (requests.length === 0) break;
  // The promise has to exist before `schedule` is called, because the calls may be complete before
  // that returns.
  const finished = new Promise<CompletedToolCall[]>(resolve => {
    finish = resolve;
  });
  await scheduler.schedule(requests, signal);
  const calls = await finished;
  for (const { request, status, response } of calls) {
    const text = JSON.stringify(response.responseParts);
    const report: CallReport = { status, wasAsked: asked.has(request.callId), text };
    process.stdout.write(`${JSON.stringify(report)}\n`);
  }
  // The results of all calls go back as one message, which `receiveCalls` reads in the next round.
  message = calls.flatMap(({ response }) => response.responseParts);
}
await config.shutdown();

async function receiveCalls(kind: 'prompt' | 'tool_results'): Promise<ToolCallRequestInfo[]> {
  const client = config.getLlmClient();
  if (!client) throw new Error('The session has no client.');
  // The id stays the same in every round, since tool results still belong to the one prompt.
  const promptId = `${config.getSessionId()}########1`;
  const requests: ToolCallRequestInfo[] = [];
  for await (const event of client.sendMessageStream(message, signal, { promptId, kind })) {
    if (event.type === 'tool_call') requests.push(event.value);
  }
  return requests;
}

function answerQuestions(calls: ToolCall[]): void {
  for (const call of calls) {
    if (call.status !== 'awaiting_approval' || answered.has(call.confirmationDetails)) continue;
    // Is marked before `onConfirm`, which can lead to another update with the same question.
    // Marked later, that question could use up a second answer.
    answered.add(call.confirmationDetails);
    asked.add(call.request.callId);
    const [outcome, payload] = plan.answers.shift() ?? ['cancel'];
    // Nobody waits here, because the end of the calls is reported through
    // `onAllToolCallsComplete`.
    void call.confirmationDetails.onConfirm(outcome, payload);
  }
}
