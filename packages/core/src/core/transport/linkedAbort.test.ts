/*
 * Links fifty LinkedAbort objects to one signal, expecting no process warning and the parent's
 * abort reason in each.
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
  // Warnings are emitted on a later tick, so the listener stays on until then.
  await nextRound();
  process.off('warning', note);
  expect(warnings).toEqual([]);
  parent.abort('gone');
  expect(links.every(link => link.signal.reason === 'gone')).toBe(true);
});
