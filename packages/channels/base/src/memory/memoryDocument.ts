/** What a chat has asked the agent to remember: a short list of facts. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export interface MemoryEntry {
  /** "m-" and 12 hexadecimal digits. */
  id: string;
  text: string;
  createdAt?: string;
  updatedAt?: string;
  createdBy?: string;
}

export interface MemoryDocument {
  version: 1;
  /** Of the older file from which the document was made. */
  migration?: { legacySha256: string };
  entries: MemoryEntry[];
}

/**
 * Builds a new document from checked fields and hands on nothing of the input object. A wrong
 * shape, an unknown key or a bad entry throws, so a caller gets a whole valid document or none.
 */
export function parseDocumentValue(value: unknown): MemoryDocument {
  if (!isRecord(value) || !hasOnly(value, ['version', 'migration', 'entries']))
    return refuseDocument();
  const { version, migration, entries } = value;
  if (typeof version !== 'number') return refuseDocument();
  // Any other number has its own message, so that a document of another version can be told from a
  // damaged one.
  if (version !== 1) throw new Error('Unsupported channel memory version');
  if (!Array.isArray(entries)) return refuseDocument();
  assertEntryCount(entries.length);
  const valid = entries.map(validateEntry);
  // Ids have to be unique, because changes look entries up by id. Three entries with the ids a, a
  // and b make a set of two, and 2 < 3 refuses them.
  if (new Set(valid.map(({ id }) => id)).size < valid.length) throw new Error(INVALID_ENTRY);
  if (migration === undefined) return { version: 1, entries: valid };
  const hash = isRecord(migration) ? migration['legacySha256'] : undefined;
  const isKnown = isRecord(migration) && hasOnly(migration, ['legacySha256']);
  if (!isKnown || typeof hash !== 'string' || !/^[0-9a-f]{64}$/.test(hash)) return refuseDocument();
  return { version: 1, migration: { legacySha256: hash }, entries: valid };
}

export function validateEntry(value: unknown): MemoryEntry {
  const optional = ['createdAt', 'updatedAt', 'createdBy'] as const;
  if (!isRecord(value) || !hasOnly(value, ['id', 'text', ...optional]))
    throw new Error(INVALID_ENTRY);
  const { id, text } = value;
  // Spreading the text counts code points and not UTF-16 units, so an emoji outside the basic
  // plane counts as one. Text of nothing but blanks is refused.
  const isValid =
    typeof id === 'string' &&
    /^m-[0-9a-f]{12}$/.test(id) &&
    typeof text === 'string' &&
    text.trim() !== '' &&
    [...text].length <= MAX_ENTRY_CODE_POINTS;
  if (!isValid) throw new Error(INVALID_ENTRY);
  const entry: MemoryEntry = { id, text };
  for (const name of optional) {
    const field = value[name];
    if (field === undefined) continue;
    if (typeof field !== 'string') throw new Error(INVALID_ENTRY);
    entry[name] = field;
  }
  return entry;
}

export function createChannelMemoryEntry(
  text: string,
  { now, randomHex, createdBy }: { now: string; randomHex: string; createdBy?: string },
): MemoryEntry {
  if (!/^[0-9a-f]{12}$/.test(randomHex)) {
    throw new Error('Invalid randomHex for channel memory entry');
  }
  const who = createdBy === undefined ? {} : { createdBy };
  const times = { createdAt: now, updatedAt: now };
  // Trimmed before the check, so blanks at the ends don't count towards the 500 code points. New
  // entries pass the same check as those that are read.
  return validateEntry({ id: `m-${randomHex}`, text: text.trim(), ...times, ...who });
}

/** Two facts that differ only in letter case, blanks or their last full stop are the same one. */
export function normalizeMemoryText(text: string): string {
  // NFKC comes first, so that full-width letters and stops are folded before the later steps see
  // them. " Deploy  on FRIDAY... " becomes "deploy on friday". The lookbehind lets a match start
  // only at the first stop of a run.
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/(?<![.。])[.。]+$/, '');
}

export function assertEntryCount(count: number): void {
  // Exactly 200 entries still pass; the 201st fails.
  if (count > MAX_ENTRIES) throw new Error('Channel memory exceeds maximum number of entries');
}

function hasOnly(value: Record<string, unknown>, names: readonly string[]): boolean {
  return Object.keys(value).every(name => names.includes(name));
}

function refuseDocument(): never {
  throw new Error('Invalid channel memory document');
}

export const MAX_ENTRY_CODE_POINTS = 500;
const MAX_ENTRIES = 200;
const INVALID_ENTRY = 'Invalid channel memory entry';
