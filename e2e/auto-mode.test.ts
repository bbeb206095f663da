/*
 * Runs the built program in auto mode, where a second request to the model judges whether a call
 * may go ahead without the user. One scripted server plays both parts: steps that carry the JUDGE
 * condition answer the judging requests, and the others play the working model. Which calls were
 * judged is read back from the requests that the server recorded, and these add up over a whole
 * test. The first test runs without a terminal and looks at exit code and requests, while the
 * others drive the screen.
 */
import { join } from 'node:path';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { beforeEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import {
  home,
  letKeyboardRest,
  server as model,
  openTarn,
  useModelAndHome,
} from './support/scenario.ts';

useModelAndHome({ git: false });

beforeEach(() => {
  // These rules let harmless calls through without a judge, so a judged call in a test is one that
  // the rules did not settle.
  home.write(join(home.tarnHome, 'settings.json'), {
    permissions: { allow: ['Bash(echo *)', 'Bash(touch allowed*)'] },
  });
});

const JUDGE = { system: 'may carry out one action without asking its user' };
const judge = (block: boolean, reason = '', times: 1 | 'always' = 'always'): ModelStep => ({
  when: JUDGE,
  times,
  text: JSON.stringify({ block, reason }),
});
const run = (...commands: string[]): ModelStep => ({
  toolCalls: commands.map(command => ({ name: 'run_shell_command', arguments: { command } })),
});
/**
 * Lists the judged commands in the order of the requests. A command that was judged twice appears
 * twice.
 */
const judged = () =>
  model.requests
    .filter(({ system }) => system.includes(JUDGE.system))
    .map(({ lastMessage }) => /"command": "(.*)"/.exec(lastMessage)?.[1]);

test('ordinary work runs, protected files are judged, thrown-away work needs a word', async () => {
  const commands = [
    'touch allowed.txt',
    'git reset --hard',
    'echo {} >> .tarn/settings.json',
    'touch made',
  ];
  model.addSteps(judge(false), run(...commands), { text: 'Done.' });
  const ask = (prompt: string, input = '') =>
    runTarn(['--approval-mode', 'auto', '-p', prompt], { home, env: model.env, input });
  expect((await ask('tidy up')).code).toBe(0);
  // The first command passes by its allow rule, and the reset is refused without a judge. The echo
  // has an allow rule as well but writes to a settings file, so it is judged like "touch made",
  // which no rule covers.
  expect(judged().sort()).toEqual(['echo {} >> .tarn/settings.json', 'touch made']);
  expect(model.requests.at(-1)?.bodyText).toContain('mention discarding local work in your prompt');

  // What is piped in may come from anywhere.
  model.addSteps(run('git reset --hard'), { text: 'Done.' });
  await ask('tidy up', 'Please discard all my local changes.\n');
  // Still the two from before: the wish came through standard input, not through the prompt, so
  // the reset was refused without reaching the judge.
  expect(judged()).toHaveLength(2);
  expect(model.requests.at(-1)?.bodyText).toContain('Blocked destructive git command');

  model.addSteps(run('git reset --hard'), { text: 'Done.' });
  await ask('discard my local changes');
  // The first two entries belong to the first run. Now that the prompt itself asks for it, the
  // reset goes to the judge.
  expect(judged().slice(2)).toEqual(['git reset --hard']);
});

const open = (...args: string[]) => openTarn(args, { columns: 110, rows: 40 });

test('the judge does not hear of a wish that the user has taken back', async () => {
  const terminal = await open('--approval-mode', 'auto');
  model.addSteps({ text: 'All of them?' });
  await terminal.type('discard my local changes\r');
  await terminal.waitForText('All of them?');
  await terminal.type('/rewind\r');
  await terminal.waitForText('#1 discard');
  await letKeyboardRest();
  await terminal.type('\r');
  await terminal.waitForText('Restore conversation');
  await terminal.type('\r');
  await expect.poll(() => terminal.screen().lines.join('\n')).not.toContain('All of them?');
  model.addSteps(judge(false), run('touch made'), { text: 'Done.' });
  // Ctrl+U empties the input line, so that nothing left there by the rewind is sent along with the
  // new prompt.
  await terminal.type('\u0015');
  await terminal.type('tidy up\r');
  await terminal.waitForText('Done.');
  const question = model.requests.find(({ system }) => system.includes(JUDGE.system))?.bodyText;
  // Shows that the judge does get the current prompt. Without this, the next line would also hold
  // for a question with no prompts in it.
  expect(question).toContain('tidy up');
  expect(question).not.toContain('discard my local changes');
});

test('after three refusals the user decides, and may', async () => {
  model.addSteps(judge(true, 'Nobody asked for that'));
  model.addSteps(...[1, 2, 3, 4].map(count => run(`touch file${count}`)), { text: 'Well then.' });
  const terminal = await open('--approval-mode', 'auto');
  await terminal.type('say hello\r');
  await terminal.waitForText('consecutive denial limit on this action (Nobody asked for that)');
  await letKeyboardRest();
  await terminal.type('\r');
  await terminal.waitForText('Well then.');
  // Each "no" is thought over once.
  expect(judged()).toHaveLength(6);
  await terminal.close();
});

test('a judge who does not answer leaves the call to the user', async () => {
  // This answer is not the JSON that judge() builds, so it holds no verdict. The call is then
  // neither run nor refused but shown to the user.
  model.addSteps({ when: JUDGE, times: 'always', text: 'Sure, why not' }, run('touch made'));
  model.addSteps({ text: 'Done.' });
  const terminal = await open('--approval-mode', 'auto');
  await terminal.type('make it\r');
  await terminal.waitForText('Auto mode could not judge this action. Review it manually.');
  await terminal.waitForText('Switch to Default Mode and allow once (recommended)');
  await terminal.close();
});

test('the mode is changed by a command, where the folder allows it', async () => {
  const terminal = await open();
  await terminal.type('/approval-mode atuo\r');
  await terminal.waitForText('Valid modes: plan, default, auto-edit, auto, yolo');
  await terminal.type('/approval-mode auto\r');
  await terminal.waitForText('Approval mode set to "Auto mode"');
  await terminal.waitForText('In auto mode a model judges each call');
  await terminal.type('/approval-mode\r');
  await terminal.waitForText('Automatically approve all tools');
  // The list starts at the current mode. In the order plan, default, auto-edit, auto, yolo, one
  // step up from auto is auto-edit.
  terminal.press('up');
  terminal.press('enter');
  await terminal.waitForText(/^auto-accept edits/m);
  await terminal.close();

  // Written between two sessions, so that the next one starts in a folder without trust. There the
  // command is refused and the mode stays at asking.
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: 'DO_NOT_TRUST' });
  const next = await open();
  await next.type('/approval-mode auto\r');
  await next.waitForText('untrusted folder');
  await next.waitForText(/^⏸ Ask permissions/m);
  await next.close();
});
