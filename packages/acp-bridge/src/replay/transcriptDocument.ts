import type { ClientPage } from '@tarn-code/core/sessions/replay/replayPage';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import { EVENT_SCHEMA_VERSION, STATUS_SCHEMA_VERSION } from '../protocol/protocolVersions.ts';
import { projectAcpToolResultUpdate } from './toolResultProjection.ts';

/** A page of a stored conversation, with its updates as the events that were told live. */
export function createTranscriptDocument({ updates, ...page }: ClientPage): object {
  return {
    v: STATUS_SCHEMA_VERSION,
    ...page,
    events: updates.map(update => ({
      v: EVENT_SCHEMA_VERSION,
      type: SESSION_EVENTS.update,
      data: projectAcpToolResultUpdate(update),
    })),
  };
}
