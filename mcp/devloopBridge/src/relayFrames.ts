/** What the relay and the phone say to each other, one frame in each WebSocket message. */
export type RelayFrame =
  | { t: 'auth'; role: 'device'; device_id: string; token: string }
  | { t: 'ping' }
  | { t: 'pong' }
  | { t: 'msg'; payload?: unknown };

export function encodeFrame(frame: RelayFrame): string {
  return JSON.stringify(frame);
}

/** Gives nothing for what is no frame. */
export function decodeFrame(text: string): RelayFrame | undefined {
  try {
    const frame = JSON.parse(text);
    return typeof frame === 'object' && frame !== null && 't' in frame ? frame : undefined;
  } catch {
    return undefined;
  }
}
