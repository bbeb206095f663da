/**
 * Works on one prompt after the other in a single session, with the real tools, and prints a report
 * for each: `node longSession.mjs <plan as JSON>`. The settings are those of the environment.
 */
import { writeFileSync } from 'node:fs';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { ConfigParameters } from '@tarn-code/core/config/parameters';
import type { CompressedNotice, TurnEndEvent } from '@tarn-code/core/engine/client/turnEvents';
import type { TurnKind } from '@tarn-code/core/engine/client/turnOptions';
import type { PartUnion } from '@tarn-code/core/engine/content/contentTypes';
import { executeToolCalls } from '@tarn-code/core/engine/scheduler/testCalls';
import type { ToolCallRequestInfo } from '@tarn-code/core/tools/base/toolTypes';

export interface LongSessionPlan {
  prompts: PlannedPrompt[];
  sessionId: string;
  parameters?: Pick<ConfigParameters, 'approvalMode' | 'userHooks' | 'permissionsDeny'>;
}

export interface PlannedPrompt {
  text: string;
  /** Files that somebody else changes right before. */
  write?: Record<string, string>;
  /** Leaves plan mode before the prompt. */
  leavePlanMode?: boolean;
  /** Asks for a summary by hand instead of sending anything. */
  compress?: boolean;
}

export interface PromptReport {
  compressed: CompressedNotice[];
  end?: TurnEndEvent;
  error?: string;
  /** Of a summary that was asked for by hand. */
  status?: number;
}

const plan: LongSessionPlan = JSON.parse(process.argv[2] ?? '{}');
const parameters = { approvalMode: 'yolo', ...plan.parameters } as const;
const config = await loadCliConfig(
  loadSettings(),
  { sessionId: plan.sessionId },
  { parameters: { ...parameters, interactive: false } },
);
await config.refreshAuth('openai', true);
await config.initialize();
for (const [index, prompt] of plan.prompts.entries()) {
  for (const [file, text] of Object.entries(prompt.write ?? {})) writeFileSync(file, text);
  if (prompt.leavePlanMode) config.setApprovalMode('yolo');
  const report: PromptReport = { compressed: [] };
  if (prompt.compress) {
    const outcome = await config.getLlmClient()?.getChat().tryCompress('manual', prompt.text);
    report.status = outcome?.compressionStatus;
  } else await work(prompt.text, `${plan.sessionId}########${index + 1}`, report);
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
await config.shutdown();

async function work(text: string, promptId: string, report: PromptReport): Promise<void> {
  const client = config.getLlmClient();
  if (!client) throw new Error('The session has no client.');
  const { signal } = new AbortController();
  let message: PartUnion = text;
  let kind: TurnKind = 'prompt';
  for (;;) {
    const calls: ToolCallRequestInfo[] = [];
    for await (const event of client.sendMessageStream(message, signal, { promptId, kind })) {
      if (event.type === 'compressed') report.compressed.push(event.value);
      if (event.type === 'tool_call') calls.push(event.value);
      if (event.type === 'error') report.error = event.value.error.message;
      if (event.type === 'turn_end') report.end = event;
    }
    if (report.end?.reason !== 'tool_calls') return;
    const results = await executeToolCalls(config, calls, signal);
    message = results.flatMap(({ response }) => response.responseParts);
    kind = 'tool_results';
  }
}
