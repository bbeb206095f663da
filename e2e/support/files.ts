/**
 * Lets the file tools of a real session work, without a model: `node files.mjs <steps as JSON>
 * [<file for the snapshots>]`. Prints a report for each step, one line of JSON. With a file for the
 * snapshots, the next process goes on where this one ended.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout } from 'node:timers/promises';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import type { Config } from '@tarn-code/core/config/config';
import { deriveAgentConfig } from '@tarn-code/core/config/derivedConfig';
import { getFunctionResponseParts } from '@tarn-code/core/engine/content/parts';
import { executeToolCall } from '@tarn-code/core/engine/scheduler/testCalls';
import {
  type SerializedSnapshot,
  SessionFileHistoryAccumulator,
  serializeSnapshot,
} from '@tarn-code/core/sessions/fileHistory/snapshots';
import { ChatRecordingService } from '@tarn-code/core/sessions/recording/chatRecordingService';

export type FileStep =
  /** A new prompt begins. */
  { prompt: string } | { tool: string; args: object; asSubagent?: boolean } | { rewind: string };

export interface FileReport {
  /** What the model gets. */
  answer: string;
  media: Array<{ mimeType: string; bytes: number }>;
  failed: boolean;
  /** How much larger the process was at the end of the step than at its beginning. */
  grownBytes: number;
  /** The longest time for which nothing else could run. */
  blockedMs: number;
}

const [, , steps = '[]', snapshotFile] = process.argv;
const snapshots: SerializedSnapshot[] =
  snapshotFile && existsSync(snapshotFile) ? JSON.parse(readFileSync(snapshotFile, 'utf8')) : [];
const reader = new SessionFileHistoryAccumulator();
reader.add({ type: 'system', subtype: 'file_history_snapshot', systemPayload: { snapshots } });
const fileHistorySnapshots = reader.finish();
const sessionId = 'files-session';
const config = await loadCliConfig(
  loadSettings(),
  {},
  {
    parameters: {
      sessionId,
      approvalMode: 'yolo',
      resumedSessionData: {
        conversation: { sessionId, startTime: new Date().toISOString(), messages: [] },
        lastCompletedUuid: null,
        ...(fileHistorySnapshots && { fileHistorySnapshots }),
      },
      factories: {
        llmClient: undefined,
        chatRecordingService: session => {
          const recorder = new ChatRecordingService(session, { writerLeaseRequired: false });
          recorder.recordFileHistorySnapshot = snapshot => {
            snapshots.push(serializeSnapshot(snapshot));
          };
          return recorder;
        },
      },
    },
  },
);
await config.initialize();
const subagent = deriveAgentConfig(config, config.getTargetDir()).config;
subagent.toolRegistry = await subagent.createToolRegistry();

const delay = monitorEventLoopDelay({ resolution: 5 });
for (const step of JSON.parse(steps) as FileStep[]) {
  delay.reset();
  delay.enable();
  const before = process.memoryUsage.rss();
  const result = await run(step);
  // A delay is only noted by the next timer behind it.
  await setTimeout(10);
  const grownBytes = process.memoryUsage.rss() - before;
  delay.disable();
  const report: FileReport = { ...result, grownBytes, blockedMs: delay.max / 1e6 };
  process.stdout.write(`${JSON.stringify(report)}\n`);
}
if (snapshotFile) writeFileSync(snapshotFile, JSON.stringify(snapshots));
await config.shutdown();

async function run(step: FileStep): Promise<Pick<FileReport, 'answer' | 'media' | 'failed'>> {
  if ('tool' in step) return call(step.asSubagent ? subagent : config, step.tool, step.args);
  const history = config.getFileHistoryService();
  if ('prompt' in step) {
    await history?.makeSnapshot(step.prompt);
    return { answer: '', media: [], failed: false };
  }
  const result = await history?.rewind(step.rewind);
  return { answer: JSON.stringify(result), media: [], failed: result?.filesFailed.length !== 0 };
}

async function call(session: Config, name: string, args: object) {
  const request = { callId: 'call', name, args: { ...args }, isClientInitiated: false };
  const response = await executeToolCall(
    session,
    { ...request, prompt_id: 'files########1' },
    new AbortController().signal,
  );
  const [part] = response.responseParts;
  const { output, error } = part?.functionResponse?.response ?? {};
  const inner = part ? (getFunctionResponseParts(part) ?? []) : [];
  return {
    answer: String(error ?? output),
    failed: response.error !== undefined,
    media: inner.flatMap(({ inlineData }) => {
      if (!inlineData) return [];
      const { mimeType = '', data = '' } = inlineData;
      return [{ mimeType, bytes: Buffer.from(data, 'base64').length }];
    }),
  };
}
