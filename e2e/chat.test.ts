/*
 * Runs a chat against a scripted model server and checks both what the user is shown and what the
 * server is sent when answers fail, break off or stay empty. Each test queues its steps first,
 * then ask runs the chat script in a process of its own and returns one report for each prompt. A
 * second prompt shows that the conversation is still usable after the trouble. The fake programs
 * are made anew before each test, and ask puts them on the PATH.
 */
import { isRunning } from '@tarn-code/testkit/conditions/isRunning';
import type { ModelStep, WireMessage } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { FakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { beforeEach, expect, test } from 'vitest';
import type { AnswerReport } from './support/chat.ts';
import { runForReports } from './support/runScript.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';

let programs: FakePrograms;

useModelAndHome({ git: false });

beforeEach(() => {
  programs = makeFakePrograms();
  // The fake runs for a minute unless it is stopped, so one that outlives its answer can be
  // noticed.
  programs.add('systemd-inhibit', { delayMs: 60_000, help: '--no-ask-password' });
});

test('an answer survives throttling, a cut socket and the output limit', async () => {
  server.addSteps(
    { status: 429, headers: { 'retry-after': '0' }, error: { message: 'Slow down.' } },
    { text: countLines(1, 3), ending: 'reset' },
    { text: countLines(1, 200), finishReason: 'length' },
    { text: countLines(198, 400) },
    { text: 'Done.' },
  );
  const [counted, next] = await ask('count to 400', 'thanks');

  expect(counted!.shown).toBe(countLines(1, 400).join(''));
  expect(server.requests).toHaveLength(5);
  const suffix = /<previous_response_suffix>\n([\s\S]*)\n<\/previous_response_suffix>/.exec(
    server.requests[3]!.lastMessage,
  );
  expect(suffix?.[1]).toMatch(/\n199\n200\n$/);
  expect(next!.shown).toBe('Done.');
  // The history holds the joined answer as one message, with no trace of the retries or of the
  // request to continue.
  expect(server.requests[4]!.body.messages).toEqual([
    { role: 'user', content: 'count to 400' },
    { role: 'assistant', content: counted!.shown },
    { role: 'user', content: 'thanks' },
  ]);
  await expectMachineMaySleep();
});

const CALL = { name: 'read_file', arguments: { file_path: 'a.txt' } };

// The server refuses, as providers do, a conversation that is not in order.
test.each<{ what: string; steps: ModelStep[]; options?: string[]; sent: string[] }>([
  {
    what: 'an abort in the middle of the text',
    steps: [{ pieces: [{ text: 'Half an' }, { text: ' ans' }, { hold: 'never' }] }],
    options: ['--abort-at', 'ans'],
    sent: ['user', 'assistant Half an ans', 'user'],
  },
  {
    what: 'an abort while a tool call arrives',
    steps: [{ text: 'I look.', toolCalls: [CALL], ending: 'silence' }],
    options: ['--abort-at', 'look'],
    sent: ['user', 'assistant I look.', 'user'],
  },
  {
    what: 'a tool call that nobody ran',
    steps: [{ text: 'I look.', toolCalls: [CALL] }],
    sent: ['user', 'assistant I look.', 'tool', 'user'],
  },
  {
    what: 'a refused prompt',
    steps: [{ status: 413, error: { message: 'Too big.' } }],
    sent: ['user'],
  },
  {
    what: 'a refused prompt that could be made shorter',
    steps: [{ status: 413, error: { message: 'Too big.' } }, { text: 'Hello.' }],
    options: ['--compressor', 'The user wants to be greeted.'],
    sent: ['user', 'assistant I see.', 'user', 'assistant Hello.', 'user'],
  },
])('the conversation goes on after $what', async ({ steps, options = [], sent }) => {
  server.addSteps(...steps, { text: 'Fine.' });
  const [, next] = await ask(...options, 'first', 'second');
  expect(next).toMatchObject({ shown: 'Fine.', notices: [] });
  // The last request shows what was kept of the first prompt: an answer that was cut short stays,
  // a tool call that ran nowhere gets a result, and a refused prompt is gone.
  expect(server.requests.at(-1)?.body.messages?.map(describe)).toEqual(sent);
  expect(server.unansweredSteps).toEqual([]);
});

test('when a model gives nothing but empty answers, the fallback is asked', async () => {
  home.write(`${home.tarnHome}/settings.json`, { model: { fallbacks: ['second-model'] } });
  // The first model uses up three empty answers and the second model two, so its third try brings
  // the text. The next prompt starts with the first model again, which makes seven requests.
  server.addSteps({ text: '', times: 5 }, { text: 'Here I am.' }, { text: 'Fine.' });
  const [answer, next] = await ask('first', 'second');
  expect(answer).toMatchObject({ shown: 'Here I am.' });
  expect(answer!.notices).toContainEqual({
    type: 'model_fallback',
    fromModel: 'test-model',
    toModel: 'second-model',
  });
  expect(next!.shown).toBe('Fine.');
  const models = server.requests.map(request => request.body.model);
  expect(models).toEqual([
    'test-model',
    'test-model',
    'test-model',
    'second-model',
    'second-model',
    'second-model',
    'test-model',
  ]);
});

function describe({ role, content }: WireMessage): string {
  return role === 'assistant' ? `${role} ${content}` : role;
}

/** Each answer keeps it awake, and no longer than it takes. */
async function expectMachineMaySleep(): Promise<void> {
  const calls = programs
    .calls('systemd-inhibit')
    .filter(call => call.arguments.includes('--what=sleep'));
  // Without a call the check below would pass with nothing tested.
  expect(calls).not.toEqual([]);
  // A stopped process may take a moment to disappear, hence the polling.
  await expect.poll(() => calls.filter(call => isRunning(call.pid))).toEqual([]);
}

function ask(...options: string[]): Promise<AnswerReport[]> {
  return runForReports('e2e/support/chat.ts', ['--report', ...options], {
    cwd: home.project,
    env: { ...home.env, ...server.env, PATH: programs.path },
    timeout: 120_000,
  });
}

function countLines(from: number, to: number): string[] {
  // Both ends are included: 198 to 400 gives 203 pieces, one for each line.
  return Array.from({ length: to - from + 1 }, (_, index) => `${from + index}\n`);
}
