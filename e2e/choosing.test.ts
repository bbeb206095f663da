/*
 * Drives the program in a terminal to check how models and settings are chosen, saved and applied.
 * Tests write the settings file first and then call start, which opens the terminal that the rest
 * of the test types into. What was chosen is checked on the screen, in the requests the model
 * server received, or in the settings file read back from disk. Where one session isn't enough, a
 * second server, a second terminal or a separate run of the program joins in.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver, TerminalOptions } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

let settings: string;
let terminal: TerminalDriver;

useModelAndHome();

beforeEach(() => {
  settings = join(home.tarnHome, 'settings.json');
});

async function start(options: TerminalOptions = {}): Promise<void> {
  terminal = await openTarn([], { columns: 120, rows: 40, ...options });
}

test('a model is chosen by its endpoint, and for one project only', async () => {
  const other = await startModelServer({ steps: [{ text: 'From the other.', times: 'always' }] });
  server.addSteps({ text: 'From the first.', times: 'always' });
  const entry = (id: string, { baseUrl }: ModelServer) => ({
    id,
    baseUrl,
    envKey: 'OPENAI_API_KEY',
  });
  // Two entries share the name moss and differ in their address alone, so a choice stored by name
  // would reach the wrong server.
  const openai = [entry('moss', server), entry('moss', other), entry('fern', server)];
  home.write(settings, { modelProviders: { openai } });
  await start({ env: { OPENAI_API_KEY: 'test-key' } });

  // The second server is chosen first and then the first one again, so each choice has to change
  // something.
  for (const [address, answer] of [
    [other.baseUrl, 'From the other.'],
    [server.baseUrl, 'From the first.'],
  ] as const) {
    await terminal.type('/model\n');
    await terminal.waitForText('Select Model');
    // The address is typed into the search of the dialog, so that Enter picks the entry with that
    // endpoint.
    await terminal.type(address.replace('http://', ''));
    await terminal.waitForText('Search:');
    terminal.press('enter');
    await terminal.waitForText(`Base URL: ${address}`);
    await terminal.type('hi\n');
    await terminal.waitForText(answer);
  }
  await terminal.type('/model nosuch\n');
  await terminal.waitForText("Available models for 'openai': moss, fern.");
  await terminal.type('/model fern --project\n');
  await terminal.waitForText('model: fern (this project)');
  // A separate run sees fern, so the choice was saved for the project. The user's own settings
  // still name moss, the last choice made without --project.
  const about = await runTarn(['-p', '/about'], { home, env: server.env });
  expect(about.stdout).toContain('Model: fern');
  expect(JSON.parse(home.read(settings)).model.name).toBe('moss');
  await other.close();
});

test('a dialog gets the keys that came while it was loaded', async () => {
  const openai = ['moss', 'fern', 'reed'].map(id => ({
    id,
    baseUrl: server.baseUrl,
    envKey: 'OPENAI_API_KEY',
  }));
  home.write(settings, { modelProviders: { openai }, model: { name: 'moss' } });
  await start({ env: { OPENAI_API_KEY: 'test-key' } });
  // After Enter nothing waits for the dialog to appear. Down and the second Enter are sent at
  // once, and must be kept until it can take them, or the first row or none would be chosen.
  const chooseSecondRow = async (command: string) => {
    await terminal.type(command);
    await terminal.waitForText(`> ${command}`);
    terminal.press('enter');
    terminal.press('down');
    terminal.press('enter');
  };
  // While the model works it has to be found out first whether the command may run.
  server.addSteps({ pieces: [{ text: 'One' }, { hold: 'answer' }, { text: ' and two.' }] });
  await terminal.type('count\n');
  await terminal.waitForText('✦ One');
  await chooseSecondRow('/approval-mode');
  // The second row is another mode, so the label of the first disappears once the choice has
  // worked, even though the answer is still held.
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('Ask permissions'), 10_000);
  await terminal.waitForText('Type a prompt');
  server.release('answer');
  await terminal.waitForText('One and two.');
  await chooseSecondRow('/model');
  await terminal.waitForText('Using model: fern');
  await terminal.type('/config ui.theme banana\n');
  await terminal.waitForText('Choose one of these: auto');
  await terminal.type('/init\n');
  await terminal.waitForText('Unknown command');
});

test('what the settings say of an unknown model decides what it is sent', async () => {
  server.addSteps({ text: 'Answered.', times: 'always' });
  const model = {
    id: 'moss',
    baseUrl: server.baseUrl,
    envKey: 'OPENAI_API_KEY',
    capabilities: {
      vision: true,
      reasoning: { thinking: true, disableField: 'thinking', toggleOnly: true },
    },
    generationConfig: { extra_body: { enable_thinking: true } },
  };
  home.write(settings, { modelProviders: { openai: [model] }, model: { name: 'moss' } });
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  writeFileSync(join(home.project, 'dot.png'), Buffer.from(pixel, 'base64'));
  await start({ env: { OPENAI_API_KEY: 'test-key' } });
  await terminal.type('/effort none\n');
  await terminal.waitForText('does not think');
  await terminal.type('What is in @dot.png ?\n');
  await terminal.waitForText('Answered.');
  const asked = server.requests.find(({ bodyText }) => bodyText.includes('What is in'));
  // Effort "none" wins over the settings: enable_thinking is true in extra_body but goes out as
  // false, and the field named by disableField is added.
  expect(asked?.body).toMatchObject({ thinking: { type: 'disabled' }, enable_thinking: false });
  // The image is sent along because the settings grant this model vision.
  expect(asked?.bodyText).toContain('data:image/png;base64');
});

test('settings say what the administrator has fixed, and two sessions both save theirs', async () => {
  home.write(home.env['TARN_SYSTEM_SETTINGS_PATH']!, { ui: { hideTips: true } });
  // This is written as text because the comment in it must survive both saves.
  home.write(settings, '{\n  // Mine.\n  "ui": {}\n}\n');
  await start();
  const other = startTarn([], { home, env: server.env });
  await other.waitForText('Type a prompt');
  // Both dialogs are open and searched before either saves. Each session therefore started from a
  // file without the other's change, and the later save must not undo the earlier one.
  for (const [screen, search] of [
    [terminal, 'vim'],
    [other, 'banner'],
  ] as const) {
    await screen.type('/config\n');
    await screen.waitForText('Settings');
    await screen.type(search);
    await screen.waitForText(`Search: ${search}`);
  }
  terminal.press('enter');
  other.press('enter');
  for (const screen of [terminal, other]) await screen.waitForText('saved in User Settings');
  const text = home.read(settings);
  expect(text).toContain('// Mine.');
  expect(text).toContain('"vimMode": true');
  expect(text).toContain('"hideBanner": true');

  await other.close();
  terminal.press('escape');
  await terminal.type('tips');
  await terminal.waitForText('true · Fixed by your administrator');
  terminal.press('enter');
  // Enter on a fixed setting leaves the user's file exactly as it was after the two saves.
  expect(home.read(settings)).toBe(text);
});
