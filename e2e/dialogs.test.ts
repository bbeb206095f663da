/*
 * Checks that the keys which turn pages inside a dialog don't reach the approval mode behind it.
 * Each test starts the program on a small screen of 40 by 10 cells and opens something with
 * several pages, the help or a set of questions. It then presses Shift+Tab and reads the line with
 * the mode.
 */
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test } from 'vitest';
import { letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';

let terminal: TerminalDriver;

useModelAndHome();

beforeEach(async () => {
  terminal = await openTarn([], { columns: 40, rows: 10 });
});

const read = () => terminal.screen().lines.join('\n');

test('turning the pages of a dialog leaves the approval mode as it is', async () => {
  await terminal.type('/help\n');
  await terminal.waitForText('Add files or folders');
  terminal.press('shift+tab');
  await terminal.waitForText('Skills (');
  expect(read()).toMatch(/^⏸ Ask permissions/m);
  expect(read()).toContain('Help');
  terminal.press('escape');
  await terminal.waitForText('Type a prompt');
  // With the dialog closed the same key does change the mode, which shows that the check above
  // wasn't passing for want of an effect.
  terminal.press('shift+tab');
  await terminal.waitForText(/^auto-accept edits/m);
});

test('an agent that asks several things is answered without a change of the mode', async () => {
  const ask = (header: string) => {
    const options = ['Yes', 'No'].map(label => ({ label, description: 'As it says.' }));
    return { question: `What about ${header}?`, header, options, multiSelect: false };
  };
  const questions = [ask('tea'), ask('milk')];
  server.addSteps({ toolCalls: [{ name: 'ask_user_question', arguments: { questions } }] });
  await terminal.type('ask\n');
  await terminal.waitForText('What about tea?');
  await letKeyboardRest();
  terminal.press('tab');
  await terminal.waitForText('What about milk?');
  // Shift+Tab goes back to the first question here, so the second must vanish while the mode
  // stays.
  terminal.press('shift+tab');
  await terminal.waitUntil(({ lines }) => !lines.join('\n').includes('What about milk?'));
  expect(read()).toMatch(/^⏸ Ask permissions/m);
});
