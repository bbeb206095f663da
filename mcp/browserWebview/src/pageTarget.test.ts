/*
 * Checks that the visible page is chosen over a hidden page and a visible iframe. The second case
 * keeps the connection open, so the end of the answer has to be recognized from its last chunk.
 */
import { startService } from '@tarn-code/testkit/hostApp/startService';
import { expect, onTestFinished, test } from 'vitest';
import { findPageAddress } from './pageTarget.ts';

const view = (id: string, type: string, visible: boolean) => ({
  id,
  type,
  title: '商店',
  description: JSON.stringify({ attached: true, visible }),
});

test.each([
  ['whole', false],
  ['in chunks, on a connection that stays open', true],
])('the page that the user sees, from a list that comes %s', async (_, isChunked) => {
  const body = [view('1', 'page', false), view('2', 'iframe', true), view('3', 'page', true)];
  const service = await startService({ '/json/list': { body, isChunked } });
  onTestFinished(service.close);
  const { port } = service;
  expect(await findPageAddress({ host: '127.0.0.1', port })).toBe(
    `ws://127.0.0.1:${port}/devtools/page/3`,
  );
});
