/*
 * Stores group messages as a log of JSON lines. `read` replays the log from the top into a map of
 * lists by key. `add` appends one record or, when the log has grown too long, replaces it by what
 * the map still holds. `read` has to come before the first `add`, because it sets the line count
 * by which `add` decides.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

export interface GroupHistoryEntry {
  senderId: string;
  senderName?: string;
  text: string;
  messageId?: string;
  /** Milliseconds since 1970. */
  timestamp: number;
}

type GroupHistoryRecord =
  | { type: 'clear'; key: string }
  | { type: 'message'; key: string; limit: number; entry: GroupHistoryEntry };

/** What groups have said, one line for each message, so that a restart forgets none of it. */
export class GroupHistoryFile {
  private readonly path: string;
  private lineCount = 0;

  constructor(path: string) {
    this.path = path;
  }

  read(): Map<string, GroupHistoryEntry[]> {
    const entries = new Map<string, GroupHistoryEntry[]>();
    if (!existsSync(this.path)) return entries;
    const lines = readFileSync(this.path, 'utf8').split('\n');
    this.lineCount = lines.length;
    // Pieces that don't have the shape of a record, such as the empty one behind the last line
    // break, are passed over.
    for (const record of lines.map(parseJson).filter(isGroupHistoryRecord)) {
      if (record.type === 'clear') entries.delete(record.key);
      else {
        // The cut uses the limit that held when the message was written, so the replay arrives at
        // the list that memory had.
        const known = entries.get(record.key) ?? [];
        entries.set(record.key, [...known, record.entry].slice(-record.limit));
      }
    }
    return entries;
  }

  /** Writes the file anew once most of its lines no longer count. */
  add(record: GroupHistoryRecord, all: ReadonlyMap<string, readonly GroupHistoryEntry[]>): void {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    const count = [...all.values()].reduce((sum, entries) => sum + entries.length, 0);
    // With 10 live entries the count may rise to 220; at 221 the log is rewritten with 10 lines.
    // The record itself isn't appended then, as the caller has already worked it into `all`.
    if (++this.lineCount <= 2 * count + MAX_DEAD_LINES) {
      appendFileSync(this.path, `${JSON.stringify(record)}\n`, { mode: 0o600 });
      return;
    }
    // The length of each list serves as the limit of its lines, so that a replay cuts nothing off.
    const lines = [...all].flatMap(([key, entries]) =>
      entries.map(entry =>
        JSON.stringify({
          type: 'message',
          key,
          limit: entries.length,
          entry,
        } satisfies typeof record),
      ),
    );
    atomicWriteFileSync(this.path, lines.map(line => `${line}\n`).join(''), { mode: 0o600 });
    this.lineCount = lines.length;
  }
}

function isGroupHistoryRecord(value: unknown): value is GroupHistoryRecord {
  if (!isRecord(value) || typeof value['key'] !== 'string') return false;
  const { type, limit, entry } = value;
  if (type === 'clear') return true;
  // A limit of 0 is refused, since `slice(-0)` in `read` would keep the whole list.
  return type === 'message' && typeof limit === 'number' && limit > 0 && isGroupHistoryEntry(entry);
}

function isGroupHistoryEntry(value: unknown): value is GroupHistoryEntry {
  if (!isRecord(value)) return false;
  const { senderId, senderName, text, messageId, timestamp } = value;
  return (
    [senderId, text].every(each => typeof each === 'string') &&
    [senderName, messageId].every(each => each === undefined || typeof each === 'string') &&
    typeof timestamp === 'number'
  );
}

const MAX_DEAD_LINES = 200;
