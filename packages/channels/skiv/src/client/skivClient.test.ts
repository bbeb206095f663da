/*
 * Drives SkivClient against a fake `skiv` found through PATH, so that commands and subscriptions
 * start real processes and their output passes through the real readers. The fake records its
 * calls, which lets a test check the words and signals it received. The last two tests need no
 * process and call parseEventError and skivProcessEnvironment directly.
 */
import { appendFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  createFakePrograms,
  type FakeBehaviour,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { expect, onTestFinished, test, vi } from 'vitest';
import { parseEventError } from './eventProcess.ts';
import { skivProcessEnvironment } from './processEnvironment.ts';
import { SkivClient } from './skivClient.ts';

/**
 * Call it inside a test, because the cleanup is tied to that test. PATH is copied from process.env
 * whenever a process starts, so the stub has to stay until the test is finished.
 */
function openClient(behaviour: FakeBehaviour, profile?: string) {
  const programs = createFakePrograms();
  programs.add('skiv', behaviour);
  vi.stubEnv('PATH', programs.path);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    programs.remove();
  });
  return { programs, client: new SkivClient({ executable: 'skiv', profile }) };
}

// An exit code is a clear no, so 3 gives 'refused'. After blank or unreadable output the command
// may still have done its work, hence 'unknown'. Where the last column is undefined, the outcome
// is not compared.
test.each([
  ['a refusal', { stdout: '{"message":"No"}', exitCode: 3 }, 'SKIV command failed (3).', 'refused'],
  ['silence', { stdout: '  \n' }, 'SKIV returned an empty response.', 'unknown'],
  ['no JSON', { stdout: 'Hello' }, 'SKIV returned invalid JSON', 'unknown'],
  ['a failure in the answer', { stdout: '{"success":false}' }, 'SKIV request failed.', undefined],
])('%s is told apart from the others', async (_case, behaviour, message, outcome) => {
  const { client } = openClient(behaviour);
  const error = await client.run(['x']).catch((failure: unknown) => failure);
  expect(error).toMatchObject({
    message: expect.stringContaining(message),
    ...(outcome && { outcome }),
  });
});

test('a program that is not there has done nothing', async () => {
  const client = new SkivClient({ executable: '/nowhere/skiv' });
  await expect(client.run(['x'])).rejects.toMatchObject({
    message: 'SKIV command failed (ENOENT).',
    outcome: 'not_run',
  });
  const errors: string[] = [];
  // A failed start makes the wait for 'close' reject; that is reported once, and `closed` is
  // fulfilled all the same. Awaiting it therefore cannot fail here, and the error is already in
  // the list.
  const { closed } = client.subscribeToIm(
    { kind: 'at' },
    () => {},
    ({ message }) => errors.push(message),
  );
  await closed;
  expect(errors).toEqual([expect.stringContaining('ENOENT')]);
});

test('one login is chosen for all commands', async () => {
  const profiles = [
    { corpId: 'a', isCurrent: true },
    { profile: 'b b', userId: 7 },
  ];
  // The fake gives this listing to every command; for the messages only the words of the call
  // count. The outer spaces of the profile go, the inner one stays within a single argument.
  const { client, programs } = openClient({ stdout: JSON.stringify({ data: profiles }) }, ' b b ');
  expect(await client.findProfile()).toMatchObject({ profile: 'b b', senderIds: ['7'] });
  await client.listImMessages({ type: 'at', startTime: '1', endTime: '2' });
  expect(programs.calls().map(call => call.arguments.slice(0, 3))).toEqual([
    ['auth', 'profile', 'list'],
    ['--profile', 'b b', 'chat'],
  ]);
  expect(() => new SkivClient({ executable: 'skiv', profile: 'a,b' })).toThrow('exactly one');
});

test('the next event is read when the last one is safe, and none after the end', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'events-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const streamsFile = join(folder, 'events');
  const { client, programs } = openClient({ streamsFile });
  const event = { type: 'user_im_message_receive_at', conversation_id: 'c', sender_id: 's' };
  // The warning arrives among the events, so it must wait its turn: 'Slow' may appear only after
  // the first 'safe'.
  const lines = [
    JSON.stringify({ ...event, message_id: '1', content: 'first', event_time: 1_800_000_000 }),
    'Warning: {"retryable":true,"message":"Slow"}',
    'no event',
    JSON.stringify({ ...event, message_id: '2', content: 'second' }),
  ];
  appendFileSync(streamsFile, `${lines.join('\n')}\n`);
  const seen: string[] = [];
  const subscription = client.subscribeToIm(
    { kind: 'at' },
    async ({ content, eventTime }) => {
      seen.push(`${content} ${eventTime}`);
      // Leaves time for a reader that does not wait to slip the next line in before 'safe'.
      await new Promise(resolve => setTimeout(resolve, 20));
      seen.push('safe');
      // A failing handler is reported through the error callback and does not end the
      // subscription.
      if (content === 'second') throw new Error('full disk');
    },
    ({ message }) => seen.push(message),
  );
  await expect.poll(() => seen).toHaveLength(7);
  expect(seen).toEqual([
    ...['first 1800000000000', 'safe', 'Slow', 'SKIV told of something that is no message.'],
    ...['second undefined', 'safe', 'full disk'],
  ]);
  await subscription.stop();
  expect(programs.calls()).toMatchObject([{ signal: 'SIGTERM' }]);
});

test('todos of several pages are listed once each', async () => {
  const page = (todoCards: object[], hasMore: unknown) =>
    JSON.stringify({ result: { todoCards, hasMore } });
  // Page 1 has its own answer; every other page gets the default one. Since hasMore is never
  // false, the listing has to end by itself. The number 1 and the text '1' are one task: it keeps
  // its first place but takes the later title, 'new'. A task without a title shows its id.
  const { client } = openClient({
    stdout: page([{ taskId: 1, title: 'new' }], 'true'),
    answers: [
      { pattern: '--page 1 ', stdout: page([{ taskId: '1', title: 'old' }, { id: 'b' }], true) },
    ],
  });
  const tasks = await client.listTodoTasks();
  expect(tasks.map(({ taskId, title }) => [taskId, title])).toEqual([
    ['1', 'new'],
    ['b', 'b'],
  ]);
});

// Words alone are no report; it takes a retry member, at any depth. A wait of -5 seconds and a
// date in the past both become 0.
test.each([
  ['plain text', undefined],
  ['{"message":"only words"}', undefined],
  ['x {"retryable":false}', { retryable: false, retryAfterMs: undefined }],
  ['{"a":{"retry_after_seconds":-5,"hint":"Wait"}}', { message: 'Wait', retryAfterMs: 0 }],
  ['{"next_retry_at":"2001-01-01"}', { retryAfterMs: 0 }],
])('a report of trouble: %s', (line, report) => {
  const error = parseEventError(line);
  if (report) expect(error).toMatchObject(report);
  else expect(error).toBeUndefined();
});

test('the program sees no secret', () => {
  // Names are compared in upper case but passed on as written, so skiv_a stays. HOMES shows that
  // HOME must match in full, and the empty NO_COLOR is replaced by '1'.
  const env = {
    PATH: '/bin',
    OPENAI_API_KEY: 'x',
    skiv_a: '1',
    XDG_B: '2',
    NO_COLOR: '',
    HOMES: '3',
  };
  expect(skivProcessEnvironment(env)).toEqual({
    ...{ PATH: '/bin', skiv_a: '1', XDG_B: '2' },
    ...{ NO_COLOR: '1', SKIV_AGENT_PRODUCT: 'tarn-code' },
  });
});
