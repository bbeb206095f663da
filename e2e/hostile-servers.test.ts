/*
 * Lets a scripted model server send streams that never end, arguments nested very deeply and
 * malformed pieces, and checks that the program stays usable. Steps queued on the server are used
 * up by successive requests, so nearly every hostile step is followed by a normal answer that
 * proves the session goes on. The flood is tried in a terminal window with Escape, the other cases
 * in runs without one.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { takeWindow } from './support/lastingPrograms.ts';
import { runTarn } from './support/runTarn.ts';
import { home, server, useModelAndHome } from './support/scenario.ts';
import { StreamDriver } from './support/streamDriver.ts';

const EVENTS = { 'content-type': 'text/event-stream' };

useModelAndHome({ signedIn: true });

/**
 * Both numbers are prime, so no word returns within 99,991 steps. Position 0 gives "0" and
 * position 1 gives 7919, which is "63z" in base 36.
 */
const newWord = (_: unknown, at: number) => `${((at * 7919) % 99_991).toString(36)} `;

test.each<[string, ModelStep]>([
  // Different words: a text that repeats itself is stopped for that.
  ['text', { text: Array.from({ length: 300_000 }, newWord) }],
  ['thoughts', { thoughts: 'x', ending: 'endless' }],
  ['arguments', { toolCalls: [{ name: 'read_file', arguments: 'x' }], ending: 'endless' }],
])('Escape works while a server floods the session with %s', async (_name, flood) => {
  const { press, type, waitForText } = await takeWindow();
  server.addSteps(flood, { text: 'I am back.' });
  await type('hello\n');
  await server.waitForRequest(1);
  // Lets the flood get well under way, so that Escape is not pressed before anything has arrived.
  await wait(1_000);
  press('escape');
  const pressedAt = Date.now();
  await waitForText('User cancelled the request.');
  expect(Date.now() - pressedAt).toBeLessThan(allowedNow(1_000));
  await type('again\n');
  await waitForText('I am back.');
});

const MUCH = 'x'.repeat(10_000);

test('a turn without end is ended, and the session goes on', async () => {
  server.addSteps({ status: 400, body: MUCH, isEndless: true }, { text: 'I am back.' });
  const id = randomUUID();
  const first = await runTarn(['-p', 'hello', '--session-id', id], { home });
  expect(first).toMatchObject({ code: 1, stdout: '' });
  // The dot matches no line break, so the endless body must be cut down to a message of one line
  // that still ends with the status.
  expect(first.stderr.trimEnd()).toMatch(/^\[API Error: x+.*400\)\]$/);

  const session = new StreamDriver(home, ['--resume', id]);
  const ask = (prompt: string) => {
    session.prompt(prompt);
    return session.result();
  };
  expect(await ask('again')).toMatchObject({ is_error: false, result: 'I am back.' });
  // All kinds run in one session, each followed by a normal turn, so damage left by one would show
  // in the next. ENDLESS is declared further down, which works because this body runs after the
  // module has loaded.
  for (const [what, step] of Object.entries(ENDLESS)) {
    server.addSteps(step, { text: `After ${what}.` });
    expect(await ask('hello')).toMatchObject({
      is_error: true,
      error: { message: expect.stringMatching(/^\[API Error: The server did not stop sending/) },
    });
    expect(await ask('again')).toMatchObject({ is_error: false, result: `After ${what}.` });
  }
  await session.close();
});

const ENDLESS: Record<string, ModelStep> = {
  thoughts: { thoughts: MUCH, ending: 'endless' },
  arguments: { toolCalls: [{ name: 'x', arguments: MUCH }], ending: 'endless' },
  'one line': { status: 200, headers: EVENTS, body: `data:${MUCH}`, isEndless: true },
  blanks: { status: 200, headers: EVENTS, body: '\n', isEndless: true },
};

test('arguments that are nested without end make one refused call', async () => {
  // The brackets are balanced, so this is valid JSON; only its depth is the trouble, as code that
  // recurses once per level can run out of stack.
  const depth = 200_000;
  const args = `{"file_path":${'['.repeat(depth)}${']'.repeat(depth)}}`;
  server.addSteps({ toolCalls: [{ name: 'read_file', arguments: args }] }, { text: 'I see.' });
  expect(await runTarn(['-p', 'hello'], { home })).toMatchObject({ code: 0, stdout: 'I see.\n' });
  expect(server.requests[1]?.lastMessage).toContain('NESTED_TOO_DEEPLY');
});

test('pieces of an answer that are none do no harm', async () => {
  const deltas = [{ tool_calls: [null] }, { tool_calls: 'x' }, { content: { a: 1 } }, null];
  // Seven malformed values for choices: four bad deltas, a null entry, a string and an object. The
  // one proper answer comes last, so it is reached only if all of them are passed over.
  const choices = [...deltas.map(delta => [{ delta }]), [null], 'x', {}];
  const answer = [{ delta: { content: 'Fine.' }, finish_reason: 'stop' }];
  const events = [...choices, answer].map(it => `data: ${JSON.stringify({ choices: it })}\n\n`);
  server.addSteps({ status: 200, headers: EVENTS, body: events.join('') });
  expect(await runTarn(['-p', 'hello'], { home })).toMatchObject({ code: 0, stdout: 'Fine.\n' });
});
