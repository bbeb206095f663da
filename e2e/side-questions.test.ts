/*
 * Asks the model questions beside the main conversation, by `/btw` and `/advisor`, and runs
 * commands that need a model without a screen. The scripted server picks an answer by the question
 * or by the model's name, so side requests and main requests can overlap without taking each
 * other's steps. The tests then look at the screen, at the request bodies and at the stored
 * transcript to see what has got through. The screen tests share one terminal variable, which
 * `start` sets and `readScreen` reads.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

let terminal: TerminalDriver | undefined;

useModelAndHome({ git: false });

/** Answers the request whose last message holds the question. */
const aside = (question: string, step: ModelStep): ModelStep => ({
  ...step,
  when: { lastMessage: question },
});

/**
 * Holds words from the side questions and from their answers. The main prompts and replies must
 * avoid them, or the checks for traces would fail for no reason: "The flag --fast" passes, "It is
 * --fast" does not.
 */
const TRACES = /which flag|really|how long|It is --fast|A minute/;

test('a side question is answered while the model speaks or works, and leaves no trace', async () => {
  const command = 'until [ -e go ]; do sleep 0.1; done; echo went';
  // The main answer stops halfway until `rest` is released, so the first two side questions fall
  // into it. Nothing releases `never`, so that reply stays open until the user drops it.
  server.addSteps(
    { pieces: [{ text: 'The flag --fast ' }, { hold: 'rest' }, { text: 'skips the checks.' }] },
    aside('which flag?', { text: 'It is --fast.' }),
    aside('really?', { text: 'Never to be read.', hold: 'never' }),
    { toolCalls: [{ name: 'run_shell_command', arguments: { command } }] },
    aside('how long?', { text: 'A minute, perhaps.' }),
    { text: 'All done.' },
  );
  const { type, press, waitForText } = await start('--yolo');
  await type('explain the flags\n');
  await waitForText('The flag --fast');
  await type('/btw which flag?\n');
  await waitForText('It is --fast.');
  await type('?btw really?\n');
  await waitForText('/btw really?');
  // Requests are counted from one here: the main prompt, "which flag?", then "really?". In the
  // list of requests the same one has index 2.
  const dropped = await server.waitForRequest(3);
  press('ctrl+c');
  // Waits until the server has seen the side request break off; the main one, still held, must
  // stay open, as is checked below.
  await server.waitUntil(() => dropped.closedEarlyAt);
  server.release('rest');
  await waitForText('skips the checks.');
  await waitForText('Type a prompt');
  expect(readScreen()).not.toContain('really?');
  // The reply does not tear the answer apart.
  expect(readScreen()).toMatch(/--fast skips the checks\..*It is --fast\./s);
  expect(server.requests[0]?.closedEarlyAt).toBeUndefined();

  await type('go on\n');
  await server.waitForRequest(4);
  await waitForText('until [');
  await type('/btw how long?\n');
  await waitForText('A minute, perhaps.');
  expect(server.requests[4]?.bodyText).toMatch(/which flag|still running/);
  // Ends the loop of the command, which then prints "went". The request with that result is the
  // last one and carries the whole main conversation.
  home.write('go', '');
  await waitForText('All done.');

  const last = server.requests.at(-1)!;
  expect(last.lastMessage).toContain('went');
  expect(last.bodyText).toContain('skips the checks.');
  expect(last.bodyText).not.toMatch(TRACES);
  await type('/quit\n');
  // The transcript is read after the program has ended, when nothing more is written to it.
  await terminal?.exit();
  const transcript = readTranscript();
  expect(transcript).toContain('All done.');
  expect(transcript).not.toMatch(TRACES);
});

test('a second opinion comes from another model, complete or not at all', async () => {
  const review = {
    recommendation: 'Run the tests.',
    verdict: 'It is **not** done.',
    risks: 'a.ts was never read.',
    missingEvidence: 'No test ran.',
  };
  // The first reply of the judge has blank risks and is rejected as a whole, without a part of it
  // being shown. The second is complete but wrapped in a code fence, which must not matter.
  server.addSteps(
    { text: 'All is done.' },
    { text: JSON.stringify({ ...review, risks: ' ' }), when: { model: 'judge' } },
    { text: `\`\`\`json\n${JSON.stringify(review)}\n\`\`\``, when: { model: 'judge' } },
  );
  home.write(join(home.tarnHome, 'settings.json'), { advisorModel: 'judge' });
  const { type, waitForText } = await start();
  await type('/advisor\n');
  await waitForText('No conversation context available for /advisor');
  // With no conversation to judge, the command stops before it asks a model.
  expect(server.requests).toEqual([]);
  await type('do it\n');
  await waitForText('All is done.');
  await type('/advisor the tests\n');
  await waitForText('Advisor returned invalid structured output.');
  await type('/advisor the tests\n');
  // The verdict is searched without its asterisks, so it must be shown as formatted text.
  await waitForText(/\/advisor · judge.*Verdict.*It is not done\..*Risks.*Missing evidence/s);
  expect(server.requests.at(-1)?.lastMessage).toContain('the tests');
  expect(server.requests.at(-1)?.bodyText).toContain('All is done.');
});

test('without a screen the answer is the result, and a new session has none', async () => {
  const run = (...options: string[]) => runTarn(options, { home, env: server.env });
  const none = { code: 1, stdout: '', stderr: 'No conversation context available for /btw\n' };
  expect(await run('-p', '/btw why?')).toMatchObject(none);
  expect(server.requests).toEqual([]);
  server.addSteps({ text: 'It is 42.' }, { text: 'Because.' });
  const id = randomUUID();
  await run('--session-id', id, '-p', 'what is it?');
  expect(await run('--resume', id, '-p', '/btw why?')).toMatchObject({
    code: 0,
    stdout: 'Because.\n',
  });
  expect(server.requests[1]?.bodyText).toContain('It is 42.');
});

test('without a screen, commands that need a model sign in first', async () => {
  home.write(join(home.tarnHome, 'settings.json'), { fastModel: 'test-model' });
  const run = (...options: string[]) => runTarn(options, { home, env: server.env });
  const id = randomUUID();
  // Each of the four runs takes one step: two answers, the recap and the title. The id ties them
  // together, as each is a process of its own.
  server.addSteps(...['It is 42.', 'Because.', 'You asked.', 'Numbers'].map(text => ({ text })));
  await run('--session-id', id, '-p', 'what is it?');
  await run('--resume', id, '-p', 'why?');
  const recap = await run('--resume', id, '-p', '/recap');
  expect(recap).toMatchObject({ code: 0, stdout: 'You asked.\n' });
  const title = await run('--resume', id, '-p', '/rename --auto');
  expect(title).toMatchObject({ code: 0, stdout: 'This session is now called: Numbers\n' });
});

async function start(...options: string[]): Promise<TerminalDriver> {
  terminal = await openTarn(options, { rows: 40 });
  return terminal;
}

const readScreen = (): string => terminal?.screen().lines.join('\n') ?? '';

function readTranscript(): string {
  const files = readdirSync(home.tarnHome, { recursive: true, encoding: 'utf8' });
  // The dot after `chats` stands for either path separator. `chats/x.jsonl` is taken, while
  // `chats/x.y.jsonl` is not, since no further dot may come before the ending.
  const transcripts = files.filter(name => /chats.[^.]*\.jsonl$/.test(name));
  return transcripts.map(name => home.read(join(home.tarnHome, name))).join('');
}
