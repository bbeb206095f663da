/** What the sessions of the home have recorded. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { expect } from 'vitest';
import { home } from './scenario.ts';

/** The transcript of a session, or of the only one. */
export function findTranscript(
  sessionId = '',
  { tarnHome }: Pick<TestHome, 'tarnHome'> = home,
): string | undefined {
  const names = readdirSync(tarnHome, { recursive: true, encoding: 'utf8' });
  const name = names.find(
    each => /chats.[^.]*\.jsonl$/.test(each) && each.endsWith(`${sessionId}.jsonl`),
  );
  return name && join(tarnHome, name);
}

/** Gives an empty text as long as there is none. */
export function readTranscript(sessionId?: string, owner?: Pick<TestHome, 'tarnHome'>): string {
  const path = findTranscript(sessionId, owner);
  return path ? readFileSync(path, 'utf8') : '';
}

/** A process that is killed has saved what its transcript holds. */
export async function waitForRecord(sessionId: string, text: string): Promise<void> {
  await expect.poll(() => readTranscript(sessionId)).toContain(text);
}
