import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** Sessions of spoken calls. The daemon makes them itself, so no client may claim to be one. */
export const LIVE_VOICE_SOURCE_TYPE = 'live_voice';

const active = new Set<string>();

/** Gives what ends it. */
export function holdLiveSession(sessionId: string): () => void {
  const id = sessionId.toLowerCase();
  active.add(id);
  return () => void active.delete(id);
}

export function isReservedLiveSessionSource({ sourceType }: { sourceType?: unknown }): boolean {
  return sourceType === LIVE_VOICE_SOURCE_TYPE;
}

/** Whether a spoken call is going on in the session. Then it can't be closed under it. */
export function isSessionActive(sessionId: string): boolean {
  return active.has(sessionId.toLowerCase());
}

export function assertNoLiveCall(sessionIds: readonly string[]): void {
  const sessionId = sessionIds.find(isSessionActive);
  if (sessionId !== undefined) throw new LiveSessionActiveError(sessionId);
}

class LiveSessionActiveError extends ServeError {
  override readonly name = 'LiveSessionActiveError';

  constructor(sessionId: string) {
    super(
      'An active Live Voice session cannot be closed, deleted, or archived. Stop or replace the Live call first.',
      { status: 409, code: 'live_session_active', fields: { sessionId } },
    );
  }
}
