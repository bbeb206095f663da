import { readMember } from '@tarn-code/core/utils/json/members';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

/** How many sessions that models have started may be at work at once. */
export interface SubSessionCaps {
  maxConcurrentPerCaller: number;
  maxConcurrentTotal: number;
}

/** Holds only what the user has set. `serveSettings` is the section of his own settings file. */
export function subSessionConcurrencyCapsFromSettings(
  serveSettings: unknown,
  warn: (line: string) => void = writeStderrLineSafe,
): Partial<SubSessionCaps> {
  const read = (key: string): number | undefined => {
    const value = readMember(serveSettings, key);
    if (value === undefined) return undefined;
    if (Number.isInteger(value) && Number(value) >= 1) return Number(value);
    warn(
      `tarn serve: ignoring invalid ${key} (${JSON.stringify(value)}); expected a positive integer, falling back to the built-in default.`,
    );
    return undefined;
  };
  const maxConcurrentPerCaller = read('maxConcurrentSubSessionsPerCaller');
  const maxConcurrentTotal = read('maxConcurrentSubSessionsTotal');
  return {
    ...(maxConcurrentPerCaller !== undefined && { maxConcurrentPerCaller }),
    ...(maxConcurrentTotal !== undefined && { maxConcurrentTotal }),
  };
}
