/*
 * Feeds a growing conversation to the list and compares the printed numbers with the entries, so
 * that one left out, repeated or out of order shows up.
 */
import { Config } from '@tarn-code/core/config/config';
import { expect, test } from 'vitest';
import type { HistoryItem } from '../../history/historyItem.ts';
import { showView } from '../../testView.tsx';
import { HistoryList } from './HistoryList.tsx';

test('a long conversation is printed whole, each entry once, also when it grows meanwhile', async () => {
  const items = Array.from(
    { length: 255 },
    (_, index): HistoryItem => ({ id: index + 1, type: 'user', text: `entry ${index}.` }),
  );
  const config = new Config({ targetDir: '/' });
  const draw = (count: number) => (
    <HistoryList items={items.slice(0, count)} width={40} config={config} />
  );
  const view = showView(draw(0), 40);
  view.update(draw(250));
  // Nothing is awaited between the two updates, so these five arrive while the first 250 are still
  // being printed in batches.
  view.update(draw(255));
  await view.see('entry 254.');
  const printed = view.getFrame().match(/\d+(?=\.)/g);
  expect(printed).toEqual(items.map((_, index) => String(index)));
});
