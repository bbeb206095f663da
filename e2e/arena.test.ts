/** Several models at the same task, and a user who takes one result over. */
import { existsSync, readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test } from 'vitest';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';

/**
 * Shared by the tests and by startArena, which types into whatever was opened last. Most tests
 * fill it through start(); the test about refusals sets it itself, because it needs another home.
 */
let terminal: TerminalDriver;

useModelAndHome();

beforeEach(() => {
  // In its worktree an agent works without questions to the user.
  server.addSteps({
    when: { system: 'may carry out one action without asking its user' },
    times: 'always',
    text: '{"block": false, "reason": ""}',
  });
  // Each test starts with one commit. A test that then writes "not committed" over this file makes
  // the last commit differ from what the user has on disk, so an agent that began from the commit
  // would read the wrong text.
  home.write('known.txt', 'committed\n');
  home.git('add', '.');
  home.git('commit', '-m', 'first');
});

const call = (name: string, args: object = {}) => ({ name, arguments: args });
const isSummary = { body: 'Summarize this Arena agent approach', tools: false };

async function start(): Promise<void> {
  terminal = await openTarn();
}

/** The models do unasked what the session would ask for. */
async function startArena(command: string): Promise<void> {
  await terminal.type(`${command}\n`);
  // Both texts have to be on the screen before a key is pressed. The marker starts on "2. No", so
  // one step up reaches the first answer and Enter confirms it.
  await terminal.waitForText('without asking you');
  await terminal.waitForText('❯ 2. No');
  terminal.press('up');
  terminal.press('enter');
}

/** Reads what the user has changed, then adds a file. */
const playModel = (model: string, file: string) =>
  server.addSteps(
    {
      when: { model, lastMessage: 'add a page' },
      toolCalls: [call('read_file', { file_path: 'known.txt' })],
    },
    {
      when: { model, lastMessage: 'not committed' },
      toolCalls: [call('write_file', { file_path: file, content: `by ${model}` })],
    },
    { when: { model, lastMessage: file }, text: `${model} is done` },
  );

/**
 * Names what lies in the arena folder. A folder that was never made and one that was emptied both
 * give an empty list.
 */
const leftovers = () => {
  const folder = path.join(home.tarnHome, 'arena');
  return existsSync(folder) ? readdirSync(folder) : [];
};

test('both begin with what the user sees, and only the chosen result reaches him', async () => {
  home.write('known.txt', 'not committed\n');
  // The scripted steps form a chain: the task leads to a read, the text "not committed" in the
  // result leads to a write, and the file name in that result leads to the closing words. A model
  // that saw the committed text would get no further than the read. The umlaut matters too, since
  // git escapes such names in its listings by default.
  playModel('model-a', 'über uns.md');
  playModel('model-b', 'about.md');
  server.addSteps({ when: isSummary, times: 4, text: '{"summary": "One short page."}' });
  await start();
  await startArena('/arena start --models model-a,model-b "add a page"');
  await terminal.waitForText('The arena has finished');
  await terminal.type('/arena select\n');
  await terminal.waitForText('Whose result');
  await terminal.waitForText('One short page.');
  await terminal.waitForText('model-a-only: über uns.md');
  // Ctrl+O opens the full diff of the marked model, and the Escape below goes back to the choice.
  await terminal.type('\u000f');
  await terminal.waitForText('Detailed Diff · model-a');
  await terminal.waitForText('+by model-a');
  await terminal.type('\u001b');
  await terminal.waitForText('Whose result');
  // Something that the agent has left running goes on behind the back of the user.
  const [session = ''] = leftovers();
  const late = path.join(home.tarnHome, 'arena', session, 'worktrees', 'model-a', 'late.txt');
  home.write(late, 'nobody has seen this');
  await terminal.type('\r');
  // The late file makes the worktree differ from what was compared, so Enter takes nothing over.
  // Once the file is gone the state is the compared one again, and a second select succeeds.
  await terminal.waitForText('have changed since you compared them');
  rmSync(late);
  await terminal.type('/arena select\n');
  await terminal.waitForText('model-a-only: über uns.md');
  await terminal.type('\r');
  await terminal.waitForText('Applied changes from model-a to workspace.');
  expect(home.read('über uns.md')).toBe('by model-a');
  // The change that the user had not committed is still there, and the page of model-b has not
  // reached the project.
  expect(home.read('known.txt')).toBe('not committed\n');
  expect(existsSync(path.join(home.project, 'about.md'))).toBe(false);
  expect(leftovers()).toEqual([]);
  // Only the user's own branch and the main worktree remain. Without trim the final newline would
  // count as one more entry.
  expect(home.git('branch', '--list').trim().split('\n')).toHaveLength(1);
  expect(home.git('worktree', 'list').trim().split('\n')).toHaveLength(1);
});

test('a model that fails leaves the other one to be chosen, and no conflict loses work', async () => {
  home.write('known.txt', 'not committed\n');
  server.addSteps(
    {
      when: { model: 'model-a' },
      times: 'always',
      status: 400,
      error: { message: 'no such model' },
    },
    {
      when: { model: 'model-b', lastMessage: 'change it' },
      toolCalls: [call('read_file', { file_path: 'known.txt' })],
    },
    {
      when: { model: 'model-b', lastMessage: 'not committed' },
      toolCalls: [call('write_file', { file_path: 'known.txt', content: 'by model-b\n' })],
    },
    { when: { model: 'model-b', lastMessage: 'known.txt' }, text: 'done' },
    { when: isSummary, text: 'no JSON' },
  );
  await start();
  await startArena('/arena start --models model-a,model-b change it');
  await terminal.waitForText('The arena has finished');
  // The two calls are one read and one write. The write puts "by model-b" in place of "not
  // committed", so one line is added and one removed. These counts show although the summary
  // request was answered with something that is no JSON.
  await terminal.waitForText('Changed 1 file with 2 tool calls (+1/-1).');
  // The same line now differs from the one model-b started with, so its change no longer fits.
  home.write('known.txt', 'changed meanwhile\n');
  // Presses Enter without moving the marker, so the marker has to rest on model-b although model-a
  // comes first in the command.
  const choose = async () => {
    await terminal.type('/arena select\n');
    await terminal.waitForText('Whose result');
    await terminal.waitForText('no such model');
    await terminal.type('\r');
  };
  await choose();
  await terminal.waitForText('Failed to apply changes from model-b');
  expect(home.read('known.txt')).toBe('changed meanwhile\n');
  // With the starting text back, the same result can be applied. This also shows that the failed
  // attempt did not close the arena.
  home.write('known.txt', 'not committed\n');
  await choose();
  await terminal.waitForText('Applied changes from model-b to workspace.');
  expect(home.read('known.txt')).toBe('by model-b\n');
});

test('Escape stops all, and what was finished can still be chosen', async () => {
  home.write('known.txt', 'not committed\n');
  playModel('model-a', 'page.md');
  server.addSteps(
    { when: { model: 'model-b' }, hold: 'never', text: '' },
    { when: isSummary, times: 'always', text: '{"summary": "A page."}' },
  );
  await start();
  await startArena('/arena start --models model-a,model-b "add a page"');
  // Escape must wait for this mark. Pressed earlier, it would stop model-a as well, and there
  // would be no result to choose.
  await terminal.waitForText('✓ model-a');
  await terminal.type('\u001b');
  await terminal.waitForText('The arena has finished');
  // Nobody loses a result by leaving in a hurry.
  await terminal.type('/quit\n');
  await terminal.waitForText('An arena is still open');
  // The marked answer leads back to the choice instead of out of the program.
  await terminal.type('\r');
  await terminal.waitForText('Whose result');
  await terminal.waitForText('Cancelled');
  await terminal.type('\r');
  await terminal.waitForText('Applied changes from model-a to workspace.');
  expect(home.read('page.md')).toBe('by model-a');
});

test('whoever leaves without a choice leaves no worktree behind', async () => {
  server.addSteps({ when: { lastMessage: 'look' }, times: 2, hold: 'both', text: 'looked' });
  await start();
  await startArena('/arena start --models model-a,model-b look');
  await terminal.waitForText('2 models are at work');
  // One worktree is the project itself, and each of the two models adds one: 1 + 2 = 3.
  expect(home.git('worktree', 'list').trim().split('\n')).toHaveLength(3);
  await terminal.type('/clear\n');
  await terminal.waitForText('An arena is open.');
  await terminal.waitForText('- model-b');
  await terminal.type('/tasks\n');
  await terminal.waitForText('[contestant] model-a');
  terminal.press('escape');
  await terminal.waitForText('Type a prompt');
  await terminal.type('/quit\n');
  await terminal.waitForText('Show how far it is');
  terminal.press('down');
  // Waits until the marker has moved, because an Enter that came too early would confirm the entry
  // above.
  await terminal.waitForText('❯ Leave and take nothing over');
  terminal.press('enter');
  await terminal.exit();
  expect(leftovers()).toEqual([]);
  expect(home.git('worktree', 'list').trim().split('\n')).toHaveLength(1);
});

test('only the user gives work up: it survives a closed window, and a choice that leaves files out', async () => {
  // Makes git ignore log files without adding a file to the project. The result of model-a is
  // therefore one that git passes over.
  home.write('.git/info/exclude', '*.log\n');
  home.write('known.txt', 'not committed\n');
  const playBoth = () => {
    playModel('model-a', 'report.log');
    playModel('model-b', 'about.md');
    server.addSteps({ when: isSummary, times: 'always', text: '{"summary": "A page."}' });
  };
  // Counts across all sessions in the arena folder, so files kept from the first arena still count
  // after the second.
  const list = (file: string) =>
    readdirSync(path.join(home.tarnHome, 'arena'), { recursive: true, encoding: 'utf8' }).filter(
      name => path.basename(name) === file,
    );
  playBoth();
  await start();
  await startArena('/arena start --models model-a,model-b "add a page"');
  await terminal.waitForText('The results lie in');
  // SIGHUP is what a program gets when its terminal window closes. No choice was made, so both
  // results have to stay.
  terminal.kill('SIGHUP');
  await terminal.exit();
  expect([list('report.log').length, list('about.md').length]).toEqual([1, 1]);

  playBoth();
  await start();
  await startArena('/arena start --models model-a,model-b "add a page"');
  await terminal.waitForText('The arena has finished');
  await terminal.type('/arena select\n');
  await terminal.waitForText('Whose result');
  await terminal.waitForText('❯ model-a');
  await terminal.type('\r');
  await terminal.waitForText('were not taken over (report.log)');
  // The first arena still holds one file of each name. The second keeps report.log, which was not
  // taken over, but not the page of model-b: 1 + 1 = 2 logs and 1 + 0 = 1 page.
  expect([list('report.log').length, list('about.md').length]).toEqual([2, 1]);
});

test('what can not be an arena is refused in one sentence, and nothing is made', async () => {
  const plain = createTestHome({ git: false });
  plain.trustProject();
  // This home is made by the test itself, so the test also removes it, even when an expectation
  // fails.
  try {
    terminal = await openTarn([], { home: plain });
    await terminal.type('/arena start --models a,b x\n');
    await terminal.waitForText('needs a git repository');
    // The folder still has no repository, yet the answer is about the models. The list of models
    // is thus checked before the repository, and a wrong list is named first.
    await terminal.type('/arena start --models a x\n');
    await terminal.waitForText('Arena requires at least 2 models to compare');
    await terminal.type('/arena start --models a,a x\n');
    await terminal.waitForText('Arena models must have unique identifiers');
    expect(existsSync(path.join(plain.tarnHome, 'arena'))).toBe(false);
    await terminal.close();
  } finally {
    plain.remove();
  }
});
