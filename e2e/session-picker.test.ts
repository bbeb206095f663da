import { randomUUID } from 'node:crypto';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { startTerminal, type TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { startPipedTarn } from './support/runTarn.ts';

let home: TestHome;
let model: ModelServer;
let terminal: TerminalDriver;
const ids = [randomUUID(), randomUUID()] as const;

beforeEach(async () => {
  home = createTestHome();
  home.trustProject();
  model = await startModelServer();
  Object.assign(home.env, model.env);
  for (const [index, prompt] of ['Paint the fence', 'Repair the roof'].entries()) {
    model.addSteps({ text: '**Done** with it.' });
    const options = ['-p', prompt, '--session-id', ids[index] ?? ''];
    expect(await startPipedTarn(options, { home }).ended).toMatchObject({ code: 0 });
  }
  terminal = startTerminal(process.execPath, [buildScript('e2e/support/pickProbe.ts')], {
    cwd: home.project,
    env: { ...home.env, NODE_ENV: 'production' },
  });
  await terminal.waitForText('Repair the roof');
});

afterEach(async () => {
  await terminal.close();
  await model.close();
  home.remove();
});

test('a part of the title and Return pick a session', async () => {
  await terminal.type('FENCE');
  await terminal.waitUntil(({ lines }) => !lines.join().includes('roof'));
  terminal.press('tab');
  await terminal.waitForText('Done with it.');
  terminal.press('enter');
  await terminal.waitForText(`picked ${ids[0]}`);
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
  expect(terminal.screen().lines.join()).not.toContain('fence');
});

test('Escape leaves nothing behind', async () => {
  await terminal.close();
  terminal = startTarn(['--resume'], { home });
  await terminal.waitForText('Repair the roof');
  // The terminal wraps what stands there, and that has to go too.
  terminal.resize(40, 12);
  await terminal.waitUntil(({ lines }) => lines.some(line => /^╭─{38}╮$/.test(line.trim())));
  terminal.press('escape');
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
  expect(terminal.screen().lines.join('').trim()).toBe('');
});
