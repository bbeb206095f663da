import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, openTarn, server, startModel, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

useModelAndHome({ git: false });

/** Stands in for the program that draws diagrams. Only the header of its picture is ever read. */
const RENDERER = `#!${process.execPath}
const header = Buffer.from('89504e470d0a1a0a0000000d49484452000002800000014000', 'hex');
const output = process.argv[process.argv.indexOf('-o') + 1];
setTimeout(() => require('fs').writeFileSync(output, header), 500);
`;

test('a diagram becomes a picture, though its text is printed already', async () => {
  const renderer = join(home.home, 'mmdc');
  writeFileSync(renderer, RENDERER);
  chmodSync(renderer, 0o755);
  server.addSteps({ text: 'Look:\n\n```mermaid\nflowchart TD\nA[Start]-->B\n```\n\nDone.' });
  const env = { KITTY_WINDOW_ID: '1', TARN_CODE_MERMAID_MMD_CLI: renderer };
  const terminal = await openTarn([], { env, columns: 60, rows: 40 });

  await terminal.type('draw\n');
  await terminal.waitForText('│ Start │');
  const countPictures = () => terminal.output().toString().split('\x1b_Ga=T,U=1').length - 1;
  await terminal.waitUntil(({ lines }) => lines.some(line => line.includes('\u{10eeee}')));
  expect(terminal.screen().lines.join('\n')).not.toContain('│ Start │');

  // A terminal that clears its screen forgets the pictures too.
  await vi.waitFor(() => expect(countPictures()).toBeGreaterThan(0));
  const before = countPictures();
  await terminal.type('\x0c');
  await vi.waitFor(() => expect(countPictures()).toBeGreaterThan(before));
});

const LOOK = call('read_file', { file_path: 'wall.png' });
const MOVING = 'Routing this image turn to seeing';

test('a turn goes on with a model that sees what a tool has found, and the next one does not', async () => {
  await writeBlindSession({ id: 'seeing', capabilities: { vision: true } });
  const [look] = LOOK.toolCalls ?? [];
  const looks = look ? [look, { ...look, arguments: { file_path: './wall.png' } }] : [];
  const refusal = { status: 400, body: { error: { message: 'Not now.' } } };
  server.addSteps({ toolCalls: looks }, refusal, LOOK, { text: 'It is red.' });
  const terminal = await openTarn([], { env: BLIND });
  await terminal.type('what is on the wall?\n');
  await terminal.waitForText('Ctrl+Y to retry');
  await terminal.type('\x19');
  await terminal.waitForText('It is red.');
  expect(terminal.screen().lines.join('\n').split(MOVING)).toHaveLength(2);

  server.addSteps({ text: 'I see nothing.' });
  await terminal.type('and now?\n');
  await terminal.waitForText('I see nothing.');
  expect(server.requests.map(({ body }) => body.model)).toEqual([
    'blind',
    'seeing',
    'seeing',
    'seeing',
    'blind',
  ]);
  const pictures = server.requests.map(({ bodyText }) => bodyText.split('base64,').length - 1);
  expect(pictures).toEqual([0, 2, 2, 3, 0]);
  expect(server.requests.at(-1)?.bodyText).toContain('get it again in the same way');
});

test.each([
  ['it only describes', { visionOnly: true }],
  ['only the user knows that it sees', { capabilities: {} }],
  ['the conversation is too long for it', { generationConfig: { contextWindowSize: 3_000 } }],
  ['it belongs to another provider', {}],
])('a picture is described by the other model when %s', async (reason, fields) => {
  const description = { text: 'A wall, all of it red.', when: { model: 'seeing' } };
  const provider = await startModel([description]);
  const baseUrl = reason.includes('provider') ? provider.baseUrl : server.baseUrl;
  await writeBlindSession({ id: 'seeing', capabilities: { vision: true }, ...fields, baseUrl });
  server.addSteps(LOOK, description, DONE);
  const { stderr } = await runTarn(['-p', 'look'], { home, env: { ...server.env, ...BLIND } });
  expect(stderr).toContain('Converted 1 image(s) to text via seeing');
  const requests = [...server.requests, ...provider.requests];
  const asked = requests.find(({ body }) => body.model === 'seeing');
  expect(asked?.bodyText).toContain('base64,');
  expect(server.requests.at(-1)?.lastMessage).toContain('all of it red');
});

test('a run without a screen says where the pictures of its prompt went', async () => {
  await writeBlindSession({ id: 'seeing' });
  server.addSteps({ text: 'A red wall.', when: { model: 'seeing' } }, DONE);
  const options = { home, env: { ...server.env, ...BLIND } };
  const { stderr } = await runTarn(['-p', 'what is @wall.png'], options);
  expect(stderr).toContain('were sent to that model');
});

const BLIND = { OPENAI_MODEL: 'blind' };

/** The session's model takes no pictures. The other one does, and is named for them. */
async function writeBlindSession(other: object): Promise<void> {
  const size = { width: 60, height: 40, channels: 3, background: 'red' } as const;
  await sharp({ create: size }).png().toFile(join(home.project, 'wall.png'));
  const entry = { baseUrl: server.baseUrl, envKey: 'OPENAI_API_KEY' };
  home.write(join(home.tarnHome, 'settings.json'), {
    modelProviders: {
      openai: [
        { ...entry, id: 'blind' },
        { ...entry, ...other },
      ],
    },
    visionModel: 'seeing',
  });
}
