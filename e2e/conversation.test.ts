/*
 * Checks how a conversation with the model goes on around repeated errors, background work and a
 * limit on calls. Most of the tests run once for each way of using the program listed in
 * `FRONT_ENDS`. A test first queues the answers of the model server, then lets a front end send
 * one prompt, and finally reads the recorded requests, because these show what the model was told.
 */
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';
import { StreamDriver } from './support/streamDriver.ts';

useModelAndHome();

/** Each sends one prompt and waits until the model has been asked `requests` times. */
const FRONT_ENDS = {
  // The interface stays open after an answer, so the number of requests is the sign that it may be
  // closed. The other two front ends take no number: they finish with the run or with its result.
  interface: async (requests: number) => {
    const terminal = startTarn(['-y'], { home, env: server.env, columns: 100, rows: 30 });
    await terminal.waitForText('Type a prompt');
    await terminal.type('go\n');
    await expect.poll(() => server.requests.length).toBe(requests);
    await terminal.close();
  },
  'a run without a screen': async () => {
    await runTarn(['-y', '-p', 'go'], { home, env: server.env });
  },
  'stream-JSON': async () => {
    const driver = new StreamDriver(home, ['-y'], server.env);
    driver.prompt('go');
    await driver.result();
    await driver.close();
  },
};

test.each(Object.entries(FRONT_ENDS))(
  'a model that repeats a wrong call is told so: %s',
  async (_name, run) => {
    // Four wrong calls and the closing text make five requests: the prompt, and then one for the
    // outcome of each call.
    server.addSteps(...Array.from({ length: 4 }, () => call('read_file', {})), { text: 'Done.' });
    await run(5);
    // The first request carries only the prompt. So `answers[0]` belongs to the first failed call
    // and `answers[2]` to the third.
    const answers = server.requests.slice(1).map(({ lastMessage }) => lastMessage);
    // From the third time on the answer says more than the error.
    expect(answers[1]).toBe(answers[0]);

    expect(answers[2]).toContain('has now failed 3 times in the same way');
  },
);

test.each(Object.entries(FRONT_ENDS))(
  'the end of a background command is told once: %s',
  async (name, run) => {
    // The background command can't end before the second call has made `begun`, and `sleep 3` then
    // keeps the turn busy while it does end. Without that overlap the news could arrive after the
    // turn and the count of requests would differ.
    server.addSteps(
      call('run_shell_command', {
        command: 'echo built; until [ -e begun ]; do sleep 0.1; done',
        is_background: true,
      }),
      call('run_shell_command', { command: 'touch begun; sleep 3' }),
      { text: 'Done.' },
      { text: 'I see.' },
    );
    const isAttended = name === 'interface';
    await run(isAttended ? 4 : 3);
    // A user may go on with something else, so there it opens a turn of its own.
    expect(server.requests).toHaveLength(isAttended ? 4 : 3);
    const [before, notice = ''] = server.requests.at(-1)!.bodyText.split('<task-notification>');
    expect(before).toContain('sleep 3');
    expect(notice.split('</task-notification>')[0]).toMatch(/echo built/);
    // Two parts mean that the tag occurs exactly once in the whole request, history included.
    expect(server.requests.at(-1)!.bodyText.split('<task-notification>')).toHaveLength(2);
  },
);

// This takes the first two entries, the interface and the run without a screen, so the order of
// the keys in `FRONT_ENDS` matters here.
test.each(Object.entries(FRONT_ENDS).slice(0, 2))(
  'news of work in the background bring its open todo items up again: %s',
  async (_name, run) => {
    const todos = [{ id: '1', content: 'Look at the outcome', status: 'pending' }];
    server.addSteps(
      call('todo_write', { todos }),
      call('monitor', { command: 'sleep 1', description: 'the build' }),
      { text: 'I wait.' },
      { text: 'Done.' },
    );
    await run(4);
    expect(server.requests[3]!.bodyText.split('I wait.')[1]).toMatch(
      /<task-notification>.*still has unfinished todo items.*Look at the outcome|still has unfinished todo items.*Look at the outcome.*<task-notification>/,
    );
  },
);

test('after a turn that has used up its calls the conversation goes on in order', async () => {
  const read = { name: 'list_directory', arguments: { path: '.' } };
  // Both calls come in one answer while the limit is 1, so the turn breaks off with calls that
  // still need a result.
  server.addSteps({ toolCalls: [read, read] }, { text: 'Done.' });
  const driver = new StreamDriver(home, ['--max-tool-calls', '1'], server.env);
  driver.prompt('go');
  expect(await driver.result()).toMatchObject({ is_error: true });
  driver.prompt('and now?');
  expect(await driver.result()).toMatchObject({ result: 'Done.' });
  await driver.close();
  // Three parts mean that the message about the limit occurs twice in the request that follows the
  // broken turn.
  expect(server.requests[1]?.bodyText.split('limit of 1 calls is reached')).toHaveLength(3);
});
