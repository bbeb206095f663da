/*
 * Checks that steered prompts return to the queue when resolving fails, that a delivery is settled
 * once, and that an aborted signal stops the work before it starts.
 */
import { expect, test, vi } from 'vitest';
import { prepareSteerInput, resolveWithAbort } from './steerInput.ts';

test('prompts for a running turn go back when they can not be read or the turn ends', async () => {
  const messages = [{ text: 'a', key: '1' }];
  const putBack = vi.fn();
  const { signal } = new AbortController();
  const fail = () => Promise.reject(new Error('No such file.'));
  expect(await prepareSteerInput(messages, signal, { resolve: fail, putBack })).toBeUndefined();
  expect(putBack).toHaveBeenLastCalledWith(messages);

  const accept = vi.fn();
  const resolve = async () => ({ parts: [{ text: 'a' }], restoreMessages: messages, accept });
  const input = await prepareSteerInput(messages, signal, { resolve, putBack });
  input?.accept();
  input?.giveBack();
  // The one putBack is from the failed resolve above; giveBack after accept adds none.
  expect([accept.mock.calls.length, putBack.mock.calls.length]).toEqual([1, 1]);

  const run = vi.fn(() => new Promise(() => {}));
  // The reason is a string, so it is replaced by an Error.
  await expect(resolveWithAbort(AbortSignal.abort('stop'), run)).rejects.toThrow('Mid-turn');
  expect(run).not.toHaveBeenCalled();
});
