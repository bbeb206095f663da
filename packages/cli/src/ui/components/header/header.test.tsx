/*
 * Checks how a way of signing in is worded, how a startup tip is chosen and how long a shown tip
 * rests. The choice runs on hand-made tips with a stub for the history. The resting runs on a real
 * file in a temporary folder, where opening the history again stands for a new session.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { formatAuthDisplayType, getAuthDisplayType } from './authDisplayType.ts';
import { selectTip } from './selectTip.ts';
import { getTipHistory } from './tipHistory.ts';
import type { Tip, TipContext } from './tipRegistry.ts';

test.each([
  [undefined, 'Unknown'],
  ['tarn-oauth', 'Tarn OAuth'],
  ['anthropic', 'API Key'],
])('signed in with %s: %s', (authType, text) => {
  expect(formatAuthDisplayType(getAuthDisplayType(authType))).toBe(text);
});

test.each([
  [' api_key ', 'API Key'],
  ['  ', 'Unknown'],
  [' My Provider ', ' My Provider '],
])('the name %j is shown as %j', (type, text) => {
  expect(formatAuthDisplayType(type)).toBe(text);
});

const context: TipContext = {
  lastPromptTokenCount: 0,
  contextWindowSize: 0,
  sessionPromptCount: 0,
  sessionCount: 1,
  platform: 'linux',
};
const tip = (id: string, priority: number, isRelevant = () => true): Tip => ({
  id,
  priority,
  isRelevant,
  trigger: 'startup',
  cooldownPrompts: 0,
  getText: () => id,
});

test('the most important tip that has rested comes first, then the one not seen for longest', () => {
  const fail = () => {
    throw new Error('broken');
  };
  // 'broken' has the highest priority, but its check throws and it drops out, and 'tired' still
  // rests. Of the others, a and b share priority 1, and b was last shown in session 3, before a in
  // session 5.
  const tips = [tip('broken', 9, fail), tip('tired', 8), tip('a', 1), tip('b', 1), tip('c', 0)];
  const lastShown: Record<string, number> = { a: 5, b: 3 };
  const history = {
    isCooledDown: (id: string) => id !== 'tired',
    getLastShown: (id: string) => lastShown[id] ?? 0,
  };
  expect(selectTip('startup', context, tips, history)?.id).toBe('b');
  expect(selectTip('other', context, tips, history)).toBeUndefined();
});

test('a tip rests for ten sessions', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'tips-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'tips.json');
  const startSession = async (sessionCount: number) => {
    // The stored count is one lower, because opening the history adds the session that begins.
    // Opening also starts a write, so it is awaited before the next call replaces the file.
    writeFileSync(file, JSON.stringify({ sessionCount: sessionCount - 1, shown: { a: 3 } }));
    const history = getTipHistory(file);
    await history.saved();
    return history;
  };
  expect((await startSession(4)).isCooledDown('a', 0, 0)).toBe(false);
  // Shown in session 3, the tip has rested for 13 - 3 = 10 sessions here, and more than 10 are
  // needed. Session 14 gives 11.
  expect((await startSession(13)).isCooledDown('a', 0, 0)).toBe(false);
  expect((await startSession(14)).isCooledDown('a', 0, 0)).toBe(true);
  const history = await startSession(20);
  history.recordShown('b', 0);
  // With a cooldown of 0 prompts a tip does not come back within the session that showed it.
  expect(history.isCooledDown('b', 0, 0)).toBe(false);
  await history.saved();
  expect(getTipHistory(file).getLastShown('b')).toBe(20);
});
