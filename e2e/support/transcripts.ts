/** What the sessions of the home have recorded. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { home } from './scenario.ts';

/** The transcript of a session, or of the only one. */
export function findTranscript(sessionId = ''): string | undefined {
  const names = readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' });
  const name = names.find(
    each => /chats.[^.]*\.jsonl$/.test(each) && each.endsWith(`${sessionId}.jsonl`),
  );
  return name && join(home.tarnHome, name);
}

/** Gives an empty text as long as there is none. */
export function readTranscript(sessionId?: string): string {
  const path = findTranscript(sessionId);
  return path ? readFileSync(path, 'utf8') : '';
}

/** A process that is killed has saved what its transcript holds. */
export async function waitForRecord(sessionId: string, text: string): Promise<void> {
  await expect.poll(() => readTranscript(sessionId)).toContain(text);
}
