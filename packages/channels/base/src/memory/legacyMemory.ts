/*
 * Turns the lines of an old memory into entries, skipping blank lines and repeats, and records the
 * hash of the bytes it came from.
 */
import { createHash } from 'node:crypto';
import {
  assertEntryCount,
  type MemoryDocument,
  type MemoryEntry,
  normalizeMemoryText,
  validateEntry,
} from './memoryDocument.ts';

/** Reads the older form of a memory: one fact on each line. */
export function parseLegacyChannelMemory(bytes: Buffer): MemoryDocument {
  // Bytes that are not valid UTF-8 throw here instead of turning into replacement characters.
  const lines = new TextDecoder('utf-8', { fatal: true }).decode(bytes).split(/\r\n|\n|\r/);
  const known = new Set<string>();
  const entries: MemoryEntry[] = [];
  for (const [position, text] of lines.entries()) {
    const normalized = normalizeMemoryText(text);
    if (normalized === '' || known.has(normalized)) continue;
    known.add(normalized);
    // Made from content and line position, blank lines included, so reading the same bytes again
    // gives the same ids.
    const id = `m-${sha256(`${normalized}\0${position}`).slice(0, 12)}`;
    if (entries.some(entry => entry.id === id))
      throw new Error('Channel memory legacy ID collision');
    entries.push(validateEntry({ id, text }));
  }
  assertEntryCount(entries.length);
  return { version: 1, migration: { legacySha256: sha256(bytes) }, entries };
}

function sha256(content: string | Buffer): string {
  return createHash('sha256').update(content).digest('hex');
}
