import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ToolCallEvent } from '../bridge/channelBridge.ts';
import type { OutputSegment } from './outputSegment.ts';

/** How the work on a message goes, for adapters that show it: a reaction, a card, a line for each call. */
export type TaskLifecycleEvent = Pick<
  OutputSegment,
  'runId' | 'sessionId' | 'target' | 'messageId'
> &
  (
    | { type: 'started' | 'completed' | 'failed' }
    | { type: 'cancelled'; reason: CancellationReason }
    | { type: 'tool_call'; toolCall: ToolCallEvent }
  );

export type CancellationReason = 'cancel_command' | 'clear' | 'steer' | 'timeout';

/** Whatever the adapter does with it, the work goes on. */
export function emitTaskLifecycle(
  channelName: string,
  event: TaskLifecycleEvent,
  listener: (event: TaskLifecycleEvent) => void | Promise<void>,
): void {
  const run = async () => listener(event);
  run().catch(error => {
    const [name, id] = [channelName, event.sessionId].map(text => sanitizeLogText(text, 64));
    writeStderrLineSafe(
      `[${name}] onTaskLifecycle threw for ${event.type} session ${id}: ${sanitizeLogText(getErrorMessage(error), 500)}`,
    );
  });
}

/** What a tool call tells of itself may be long, and come from a stranger's file. */
export function cutToolCall({ kind, title, status, ...call }: ToolCallEvent): ToolCallEvent {
  return {
    ...call,
    kind: sanitizeLogText(kind ?? '', 20),
    title: sanitizeLogText(title ?? '', 80),
    status: sanitizeLogText(status ?? '', 20),
  };
}
