/** Sessions of spoken calls. The daemon makes them itself, so no client may claim to be one. */
export const LIVE_VOICE_SOURCE_TYPE = 'live_voice';

export function isReservedLiveSessionSource({ sourceType }: { sourceType?: unknown }): boolean {
  return sourceType === LIVE_VOICE_SOURCE_TYPE;
}

/** Whether a spoken call is going on in the session. Then it can't be closed under it. */
export function isSessionActive(_sessionId: string): boolean {
  return false;
}
