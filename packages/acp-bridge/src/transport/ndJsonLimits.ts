export interface NdJsonStreamLimits {
  /** Of one line, with its end. */
  maxFrameBytes: number;
  /** How many messages may wait for the connection. */
  maxQueuedMessages: number;
  maxQueuedBytes: number;
  /** How long the queue may stay full before the transport fails. For ever, unless given. */
  queueSaturationGraceMs?: number;
}

export function validateNdJsonStreamLimits(limits: NdJsonStreamLimits): void {
  for (const name of LIMIT_NAMES) {
    const value = limits[name];
    if (name === 'queueSaturationGraceMs' && value === undefined) continue;
    if (!Number.isSafeInteger(value) || Number(value) <= 0) {
      throw new RangeError(`${name} must be a positive safe integer`);
    }
  }
}

const LIMIT_NAMES = [
  'maxFrameBytes',
  'maxQueuedMessages',
  'maxQueuedBytes',
  'queueSaturationGraceMs',
] as const;
