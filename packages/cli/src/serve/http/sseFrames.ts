import { getEventJson } from '@tarn-code/acp-bridge/events/eventBus';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';

/** One event as a client reads it. Without an id it doesn't move the place from which the client resumes. */
export function formatSseFrame(event: DaemonEventEnvelope): string {
  const id = event.id === undefined ? '' : `id: ${event.id}\n`;
  return `${id}event: ${event.type}\ndata: ${getEventJson(event)}\n\n`;
}

export const SSE_HEARTBEAT_FRAME = ': heartbeat\n\n';
