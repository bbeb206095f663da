/** The last message of a run, for each of the ways in which it can end well. */
import { setTimeout as delay } from 'node:timers/promises';
import type { Config } from '@tarn-code/core/config/config';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { uiTelemetryService } from '@tarn-code/core/telemetry/usage/uiTelemetry';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import type { Usage } from '../programOutput/outputMessages.ts';
import { computeUsageFromMetrics } from './sessionDescription.ts';

/** What every result says about the session. Only a document has room for the whole statistics. */
export function readSessionFigures(config: Pick<Config, 'getOutputFormat'>): {
  usage: Usage;
  stats?: SessionMetrics;
} {
  const metrics = uiTelemetryService.getMetrics();
  const usage = computeUsageFromMetrics(metrics);
  return config.getOutputFormat() === 'json' ? { usage, stats: metrics } : { usage };
}

/** Ends a run that answers by itself, without the model. */
export async function emitNonInteractiveFinalMessage(
  text: string,
  isError: boolean,
  adapter: BaseJsonOutputAdapter,
  config: Pick<Config, 'getOutputFormat'>,
  startTime: number,
  beforeEmit: () => Promise<void>,
): Promise<void> {
  adapter.startAssistantMessage();
  adapter.processEvent({ type: 'content', value: text });
  adapter.finalizeAssistantMessage();
  const figures = readSessionFigures(config);
  await beforeEmit();
  adapter.emitResult({
    isError,
    durationMs: Date.now() - startTime,
    apiDurationMs: 0,
    numTurns: 0,
    ...figures,
    ...(isError ? { errorMessage: text } : { summary: text }),
  });
}

/** The value that was asked for is there: whatever still runs beside it has lost its purpose. */
export async function stopBackgroundTasks(
  config: Pick<Config, 'getBackgroundTaskRegistry'>,
  holdBackMs = STRUCTURED_OUTPUT_HOLD_BACK_MS,
): Promise<void> {
  const registry = config.getBackgroundTaskRegistry();
  if (!registry) return;
  await registry.abortAll();
  const deadline = Date.now() + holdBackMs;
  while (registry.hasUnfinalizedTasks?.() && Date.now() < deadline) await delay(50);
}

const STRUCTURED_OUTPUT_HOLD_BACK_MS = 5_000;
