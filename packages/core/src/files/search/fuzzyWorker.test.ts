/*
 * Runs the fuzzy search on a real worker thread and checks what comes back for what is posted.
 * Each test gets a new worker that is terminated afterwards, so no file list carries over to the
 * next test. The helper posts a batch of messages in order and gathers answers until the expected
 * number has arrived, so a missing answer shows as a test that never finishes.
 */
import { once } from 'node:events';
import type { Worker } from 'node:worker_threads';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startWorker } from '../../runtime/workerFiles.ts';
import type { FuzzyAnswer } from './fuzzyWorker.ts';

let worker: Worker;
beforeEach(async () => {
  worker = await startWorker('fuzzyWorker');
});
afterEach(() => worker.terminate());

/** As many answers as there are messages that call for one. */
async function ask(...messages: unknown[]): Promise<FuzzyAnswer[]> {
  const answers: FuzzyAnswer[] = [];
  // Only init and find are answered, so counting the others would make the wait endless: the long
  // batch below has nine messages and expects seven answers.
  const expected = messages.filter(it => /"(init|find)"/.test(JSON.stringify(it) ?? '')).length;
  const done = new Promise<void>(resolve => {
    worker.on('message', answer => {
      answers.push(answer);
      if (answers.length === expected) resolve();
    });
  });
  for (const message of messages) worker.postMessage(message);
  await done;
  // A test may ask twice on the same worker, and a listener left behind would go on filling the
  // earlier array.
  worker.removeAllListeners('message');
  return answers;
}

test('every search gets its answer, from the list that was current when it was asked for', async () => {
  const find = (reqId: number, pattern: string, limit?: number) => ({
    type: 'find',
    reqId,
    pattern,
    limit,
  });
  expect(await ask(find(1, 'a'))).toMatchObject([{ type: 'find-error', reqId: 1 }]);
  const old = { type: 'init', files: ['src/app.ts', 'src/apple.ts', 'readme.md'], options: {} };
  const current = { type: 'init', files: ['application'], options: {} };
  // A limit of 0 has to give an empty list, not an unlimited one.
  const questions = [find(2, 'app'), find(3, 'app', 1), find(4, 'app', 0), find(5, 'readme')];
  const answers = await ask(
    old,
    'nonsense',
    { type: 'other' },
    ...questions,
    current,
    find(6, 'app'),
  );
  const items = Object.fromEntries(
    answers.flatMap(it => (it.type === 'result' ? [[it.reqId, it.items]] : [])),
  );
  expect(items).toEqual({
    2: [{ item: 'src/app.ts' }, { item: 'src/apple.ts' }],
    3: [{ item: 'src/app.ts' }],
    4: [],
    5: [{ item: 'readme.md' }],
    6: [{ item: 'application' }],
  });
});

test('a list that can not be used leaves the earlier one in place', async () => {
  const find = { type: 'find', reqId: 1, pattern: 'a' };
  const answers = await ask({ type: 'init', files: ['a'] }, { type: 'init', files: null }, find);
  expect(answers.map(it => it.type)).toEqual(['ready', 'init-error', 'result']);
});

test('the worker ends when it is told to', async () => {
  const exit = once(worker, 'exit');
  worker.postMessage({ type: 'dispose' });
  // `once` yields the event's arguments as an array, here just the exit code.
  expect(await exit).toEqual([0]);
});
