import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { runTarn } from './support/runTarn.ts';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

const EVENTS = { 'content-type': 'text/event-stream' };

useModelAndHome({ signedIn: true });

async function start(...steps: ModelStep[]): Promise<TerminalDriver> {
  server.addSteps(...steps);
  const terminal = await openTarn();
  await terminal.type('hello\n');
  return terminal;
}

const newWord = (_: unknown, at: number) => `${((at * 7919) % 99_991).toString(36)} `;

test.each<[string, ModelStep]>([
  // Different words: a text that repeats itself is stopped for that.
  ['text', { text: Array.from({ length: 300_000 }, newWord) }],
  ['thoughts', { thoughts: 'x', ending: 'endless' }],
  ['arguments', { toolCalls: [{ name: 'read_file', arguments: 'x' }], ending: 'endless' }],
])('Escape works while a server floods the session with %s', async (_name, flood) => {
  const { press, type, waitForText } = await start(flood, { text: 'I am back.' });
  await server.waitForRequest(1);
  await wait(1_500);
  press('escape');
  const pressedAt = Date.now();
  await waitForText('User cancelled the request.');
  expect(Date.now() - pressedAt).toBeLessThan(allowedNow(1_000));
  await type('again\n');
  await waitForText('I am back.');
});

const MUCH = 'x'.repeat(10_000);
const TOO_LONG = /^\[API Error: The server did not stop sending/;

test.each<[string, ModelStep, RegExp]>([
  [
    'the body of a refusal',
    { status: 400, body: MUCH, isEndless: true },
    /^\[API Error: x+.*400\)\]$/,
  ],
  ['thoughts', { thoughts: MUCH, ending: 'endless' }, TOO_LONG],
  ['arguments', { toolCalls: [{ name: 'x', arguments: MUCH }], ending: 'endless' }, TOO_LONG],
  ['one line', { status: 200, headers: EVENTS, body: `data:${MUCH}`, isEndless: true }, TOO_LONG],
  ['blanks', { status: 200, headers: EVENTS, body: '\n', isEndless: true }, TOO_LONG],
])('%s without end: the turn ends, and the session goes on', async (_name, step, message) => {
  server.addSteps(step, { text: 'I am back.' });
  const id = randomUUID();
  const first = await runTarn(['-p', 'hello', '--session-id', id], { home });
  expect(first).toMatchObject({ code: 1, stdout: '' });
  expect(first.stderr.trimEnd()).toMatch(message);
  const next = await runTarn(['-p', 'again', '--resume', id], { home });
  expect(next).toMatchObject({ code: 0, stdout: 'I am back.\n' });
});

test('arguments that are nested without end make one refused call', async () => {
  const depth = 200_000;
  const args = `{"file_path":${'['.repeat(depth)}${']'.repeat(depth)}}`;
  server.addSteps({ toolCalls: [{ name: 'read_file', arguments: args }] }, { text: 'I see.' });
  expect(await runTarn(['-p', 'hello'], { home })).toMatchObject({ code: 0, stdout: 'I see.\n' });
  expect(server.requests[1]?.lastMessage).toContain('NESTED_TOO_DEEPLY');
});

test('pieces of an answer that are none do no harm', async () => {
  const deltas = [{ tool_calls: [null] }, { tool_calls: 'x' }, { content: { a: 1 } }, null];
  const choices = [...deltas.map(delta => [{ delta }]), [null], 'x', {}];
  const answer = [{ delta: { content: 'Fine.' }, finish_reason: 'stop' }];
  const events = [...choices, answer].map(it => `data: ${JSON.stringify({ choices: it })}\n\n`);
  server.addSteps({ status: 200, headers: EVENTS, body: events.join('') });
  expect(await runTarn(['-p', 'hello'], { home })).toMatchObject({ code: 0, stdout: 'Fine.\n' });
});
