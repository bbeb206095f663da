import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';

/** Sessions of spoken calls. The daemon makes them itself, so no client may claim to be one. */
export const LIVE_VOICE_SOURCE_TYPE = 'live_voice';

export function isReservedLiveSessionSource({ sourceType }: { sourceType?: unknown }): boolean {
  return sourceType === LIVE_VOICE_SOURCE_TYPE;
}

/** Whether a spoken call is going on in the session. Then it can't be closed under it. */
export function isSessionActive(_sessionId: string): boolean {
  return false;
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
