import { startModelServer } from '@tarn-code/testkit/modelServer/startModelServer';
import { expect, onTestFinished, test } from 'vitest';
import { buildRuntimeFetchOptions } from './runtimeFetch.ts';

test('half a character does not make a request unreadable', async () => {
  const server = await startModelServer([{ text: 'fine' }]);
  onTestFinished(server.close);
  const content = 'cut \ud83d, whole 😀, written \\ud83d';
  const response = await buildRuntimeFetchOptions(undefined).fetch(
    `${server.baseUrl}/chat/completions`,
    {
      method: 'POST',
      headers: { authorization: 'Bearer key' },
      body: JSON.stringify({ model: 'm', messages: [{ role: 'user', content }] }),
    },
  );
  expect(await response.text()).toContain('fine');
  expect(server.requests[0]?.lastMessage).toBe('cut \ufffd, whole 😀, written \\ud83d');
});
