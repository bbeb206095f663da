import { getEventJson } from '@tarn-code/acp-bridge/events/eventBus';
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { shapeForClient } from './eventShaping.ts';

/** One event as a client reads it. Without an id it doesn't move the place from which the client resumes. */
export function formatSseFrame(event: DaemonEventEnvelope, isWorkspaceTrusted = false): string {
  const shaped = shapeForClient(event, isWorkspaceTrusted);
  const id = shaped.id === undefined ? '' : `id: ${shaped.id}\n`;
  return `${id}event: ${shaped.type}\ndata: ${getEventJson(shaped)}\n\n`;
}

export const SSE_HEARTBEAT_FRAME = ': heartbeat\n\n';

/** What a client has sent, for a line of the log. */
export function boundedDiagnosticString(text: string): string {
  return [...text.slice(0, 256)].slice(0, 128).join('').replace(MISLEADING, ' ');
}

/** Control characters, and those that end a line or turn the direction of what follows. */
const MISLEADING = /[\u0000-\u001f\u007f-\u009f\u2028\u2029\u202a-\u202e\u2066-\u2069]/g;
