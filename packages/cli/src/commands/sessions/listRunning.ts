/*
 * Prints the running sessions of the registry, as a table or as one JSON object for each line.
 * handlePs fetches the records once and hands them to one of two formatters, which return finished
 * lines. The JSON form drops the token of a record and keeps its other fields, while the table
 * shows four of them.
 */
import {
  listLiveSessions,
  type SessionRegistryRecord,
} from '@tarn-code/core/sessions/sidecars/sessionRegistry';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { truncateToWidth } from '../../text/textWidth.ts';
import { padToWidth } from './tableText.ts';

export async function handlePs({ json }: { json: boolean }): Promise<void> {
  const records = await listLiveSessions();
  // Read once, so that the ages of all rows refer to the same moment.
  const now = Date.now();
  for (const line of json ? records.map(toJsonLine) : createTable(records, now)) {
    writeStdoutLine(line);
  }
}

/** Whoever has the token can send messages to the session. */
function toJsonLine({ ipcToken: _, ...record }: SessionRegistryRecord): string {
  return JSON.stringify(record);
}

function createTable(records: readonly SessionRegistryRecord[], now: number): string[] {
  // Only the table says so in words. With JSON an empty list prints nothing.
  if (records.length === 0) return ['No other interactive Tarn Code sessions are running.'];
  const toRow = (name: string, pid: string, age: string, folder: string) =>
    [padToWidth(name, NAME_COL), padToWidth(pid, PID_COL), padToWidth(age, AGE_COL), folder].join(
      '',
    );
  return [
    toRow('NAME', 'PID', 'AGE', 'DIRECTORY'),
    ...records.map(({ name, pid, startedAt, cwd }) =>
      toRow(
        truncateToWidth(sanitizeLine(name), NAME_COL - 2),
        String(pid),
        formatAge(now - startedAt),
        sanitizeLine(cwd),
      ),
    ),
  ];
}

const NAME_COL = 36;
const PID_COL = 9;
const AGE_COL = 6;

/**
 * Gives the largest unit that fits, rounded down: 5,400,000 ms are 90 minutes and become "1h". A
 * start that lies in the future counts as "0s".
 */
export function formatAge(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}d`;
}
