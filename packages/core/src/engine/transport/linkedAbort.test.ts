/*
 * Checks with real abort controllers that a parent's abort reaches each linked signal with its
 * reason, and ends a wait for work that never settles.
 */
import { setImmediate as nextRound } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { LinkedAbort } from './linkedAbort.ts';

test('many requests at once below one signal are nothing to warn of', async () => {
  const parent = new AbortController();
  const warnings: Error[] = [];
  const note = (warning: Error) => warnings.push(warning);
  process.on('warning', note);
  const links = Array.from({ length: 50 }, () => new LinkedAbort(parent.signal));
  // Node emits warnings after the current code has run, so a listener removed at once would miss
  // them.
  await nextRound();
  process.off('warning', note);
  expect(warnings).toEqual([]);
  parent.abort('gone');
  expect(links.every(link => link.signal.reason === 'gone')).toBe(true);
});

test('nobody waits for work that an abort does not reach', async () => {
  const parent = new AbortController();
  const link = new LinkedAbort(parent.signal);
  expect(await link.wait(Promise.resolve('done'))).toBe('done');
  const endless = link.wait(new Promise(() => {}));
  parent.abort('gone');
  await expect(endless).rejects.toMatchObject({ name: 'AbortError' });
  // Here the abort came before the wait, so no event follows and `wait` must look at `aborted`
  // itself.
  await expect(link.wait(new Promise(() => {}))).rejects.toMatchObject({ name: 'AbortError' });
});
