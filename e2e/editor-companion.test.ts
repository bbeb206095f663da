import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { type Companion, startCompanion } from '@tarn-code/testkit/ide/startCompanion';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect, test } from 'vitest';

let server: ModelServer;
let home: TestHome;
let terminal: TerminalDriver;
let companion: Companion;
let file: string;

beforeEach(async () => {
  server = await startModelServer();
  home = createTestHome();
  home.trustProject();
  file = join(home.project, 'made.txt');
  companion = await startCompanion({ folder: join(home.tarnHome, 'ide'), workspace: home.project });
  const args = { file_path: 'made.txt', content: 'Proposed.\n' };
  server.addSteps(
    { toolCalls: [{ name: 'write_file', arguments: args }] },
    { text: 'The file is written.' },
  );
  terminal = startTarn([], { home, env: server.env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
  await companion.connected();
});

afterEach(async () => {
  await terminal.close();
  await companion.close();
  await server.close();
  home.remove();
});

test('what is accepted in the editor is written as it stands there', async () => {
  // The connection is made behind the first frame.
  await expect
    .poll(async () => {
      await terminal.type('/ide status\n');
      await terminal.waitForText(/Connect/);
      return terminal.screen().lines.join('\n');
    })
    .toContain('✓ Connected to Test Editor');
  await terminal.type('write a file\n');
  expect(await companion.waitForDiff(file)).toBe('Proposed.\n');
  await terminal.waitForText('made.txt?');
  await companion.settle(file, 'accepted', 'Changed.\n');
  await terminal.waitForText('The file is written.');
  expect(home.read('made.txt')).toBe('Changed.\n');
  expect(terminal.screen().lines.join('\n')).not.toContain('made.txt?');
});

test('what is accepted in the terminal is gone from the editor', async () => {
  await terminal.type('write a file\n');
  await companion.waitForDiff(file);
  await terminal.waitForText('made.txt?');
  // Keys that arrive with the box were meant for the prompt.
  await wait(400);
  terminal.press('enter');
  await companion.waitForNoDiff(file);
  await terminal.waitForText('The file is written.');
  expect(home.read('made.txt')).toBe('Proposed.\n');
});

test('an editor that goes away leaves the question in the terminal', async () => {
  await terminal.type('write a file\n');
  await companion.waitForDiff(file);
  await companion.close();
  await terminal.waitForText('made.txt?');
  await wait(400);
  terminal.press('enter');
  await terminal.waitForText('The file is written.');
  expect(home.read('made.txt')).toBe('Proposed.\n');
});
