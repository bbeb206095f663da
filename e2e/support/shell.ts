/**
 * Lets the model use the real shell tool until its turn is over: `node shell.mjs <plan as JSON>`.
 * Prints one report. The settings are those of the environment.
 */
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { ConfigParameters } from '@tarn-code/core/config/parameters';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { executeToolCalls } from '@tarn-code/core/engine/scheduler/testCalls';
import type { ToolCall } from '@tarn-code/core/engine/scheduler/toolCallRecords';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';
import { ShellToolInvocation } from '@tarn-code/core/tools/shell/shellToolInvocation';

export interface ShellPlan {
  parameters?: Pick<ConfigParameters, 'interactive' | 'approvalMode'>;
  /** The user moves the command to the background as soon as it shows this. */
  moveAt?: string;
  /** The user leaves while commands run in the background. */
  leavesEarly?: boolean;
}

export interface ShellReport {
  calls: { status: string; wasAsked: boolean }[];
  /**
   * How much more memory than before a call was held at any time. Only known with `--expose-gc`:
   * what waits for the garbage collector doesn't count.
   */
  grownBytes: number;
  /** What the model would be told about commands in the background. */
  notices: string[];
  /** Of commands in the background, at the moment when the turn was over. */
  stillRunning: number;
}

const plan: ShellPlan = JSON.parse(process.argv[2] ?? '{}');
const report: ShellReport = { calls: [], grownBytes: 0, notices: [], stillRunning: 0 };
const { signal } = new AbortController();
const config = await loadCliConfig(loadSettings(), {}, { parameters: plan.parameters });
await config.initialize();
await config.refreshAuth('openai', true);
const shells = config.getBackgroundShellRegistry();
shells?.setNotificationCallback((_display, text) => report.notices.push(text));

await work('go');
const running = shells?.getAll().filter(({ status }) => status === 'running') ?? [];
report.stillRunning = running.length;
if (running.length > 0 && !plan.leavesEarly) {
  await new Promise<void>(resolve => {
    shells?.subscribe(() => {
      if (!shells.hasRunningEntries()) resolve();
    });
  });
}
process.stdout.write(JSON.stringify(report));
await config.shutdown();

async function work(prompt: string): Promise<void> {
  const promptId = `${config.getSessionId()}########1`;
  let message: PartUnion = prompt;
  for (let kind: 'prompt' | 'tool_results' = 'prompt'; ; kind = 'tool_results') {
    const requests: ToolCallRequestInfo[] = [];
    const answer = config.getLlmClient()?.sendMessageStream(message, signal, { promptId, kind });
    for await (const event of answer ?? []) {
      if (event.type === 'tool_call') requests.push(event.value);
    }
    if (requests.length === 0) return;
    message = await runCalls(requests);
  }
}

async function runCalls(requests: ToolCallRequestInfo[]): Promise<PartUnion> {
  const asked = new Set<string>();
  let calls: ToolCall[] = [];
  const before = measureHeldBytes();
  const measure = () => {
    const startedAt = performance.now();
    report.grownBytes = Math.max(report.grownBytes, measureHeldBytes() - before);
    // Else the garbage collector would take more time than the work.
    meter = setTimeout(measure, 8 * (performance.now() - startedAt));
  };
  let meter = setTimeout(measure, 100);
  const results = await executeToolCalls(config, requests, signal, {
    onToolCallsUpdate: changed => {
      calls = changed;
      for (const call of changed) {
        if (call.status !== 'awaiting_approval' || asked.has(call.request.callId)) continue;
        asked.add(call.request.callId);
        setImmediate(() => void call.confirmationDetails.onConfirm('cancel'));
      }
    },
    outputUpdateHandler: (_callId, output) => {
      if (!plan.moveAt || !JSON.stringify(output).includes(plan.moveAt)) return;
      for (const call of calls) {
        const invocation = 'invocation' in call ? call.invocation : undefined;
        if (invocation instanceof ShellToolInvocation) invocation.moveToBackground();
      }
    },
  });
  clearTimeout(meter);
  measure();
  clearTimeout(meter);
  for (const { status, request } of results) {
    report.calls.push({ status, wasAsked: asked.has(request.callId) });
  }
  return results.flatMap(({ response }) => response.responseParts);
}

function measureHeldBytes(): number {
  // The second run frees what the first has found.
  globalThis.gc?.();
  globalThis.gc?.();
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
