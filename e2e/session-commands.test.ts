/*
 * Drives the program in a terminal through its session commands, against a model server with
 * prepared answers. A test queues the model's steps, types, waits for text on the screen, and then
 * checks files or the body of the last request, which shows what the model still knows of the
 * conversation. Steps without a condition are used up in order, so they have to be queued before
 * the prompt that needs them. Several tests end by starting another process on the same home,
 * which proves that the result was stored and didn't just live in the window.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { expect, test } from 'vitest';
import type { LeftSessionReport } from './support/leftSession.ts';
import { runForReports } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome({ signedIn: true });

/**
 * Builds a model step and writes nothing itself. The path is absolute, inside the project.
 */
const write = (name: string, content: string) =>
  call('write_file', { file_path: join(home.project, name), content });

/**
 * In this mode the file edits below go through without a question, while `cron_create` still asks,
 * which some tests rely on.
 */
const start = (...programArguments: string[]) =>
  openTarn(['--approval-mode', 'auto-edit', ...programArguments], { rows: 40 });

test('a rewind takes files and conversation back, for the next start too', async () => {
  const terminal = await start();
  // Each turn takes two steps: a tool call, and the text that ends it. The first prompt uses up
  // the first pair, the second prompt the other.
  server.addSteps(write('one.txt', '1'), { text: 'First.' }, write('two.txt', '2'), {
    text: 'Second.',
  });
  await terminal.type('write one\n');
  await terminal.waitForText('First.');
  await terminal.type('write two\n');
  await terminal.waitForText('Second.');

  await terminal.type('/rewind\n');
  await terminal.waitForText('#2 write two');
  // The first Enter picks the latest prompt, the second one the first choice offered. Only what
  // happened since that prompt is undone, so `two.txt` disappears and `one.txt` stays.
  await terminal.type('\r');
  await terminal.waitForText('Restore code and conversation');
  await terminal.type('\r');
  await expect.poll(() => existsSync(join(home.project, 'two.txt'))).toBe(false);
  expect(readFileSync(join(home.project, 'one.txt'), 'utf8')).toBe('1');
  await terminal.waitForText('Restored files: 1');
  // The prompt that was taken back stands in the input line again, so typing ` again` sends `write
  // two again`.
  await terminal.waitForText('write two');

  server.addSteps({ text: 'Third.' });
  await terminal.type(' again\n');
  await terminal.waitForText('Third.');
  const sent = server.requests.at(-1)!.bodyText;
  expect(sent).toContain('First.');
  expect(sent).not.toContain('Second.');
  // The provider has cached it.
  const [before] = server.requests.filter(it => it.lastMessage.includes('write two'));
  // The first request with this prompt was sent before the rewind. Without the last message, which
  // now has one word more, both requests must be the same, or the cached beginning would be of no
  // use.
  expect(server.requests.at(-1)!.body.messages?.slice(0, -1)).toEqual(
    before?.body.messages?.slice(0, -1),
  );
  await terminal.type('/quit\n');
  await terminal.exit();
  const output = terminal.output().toString();
  const [, sessionId = ''] = /--resume ([0-9a-f-]{36})/.exec(output) ?? [];

  server.addSteps({ text: 'Fourth.' });
  // Another process reads the session from the disk. If the rewind had only changed the window's
  // memory, the second answer would be back.
  await runTarn(['-p', 'go on', '--resume', sessionId], { home });
  const resumed = server.requests.at(-1)!.bodyText;
  expect(resumed).toContain('Third.');
  expect(resumed).not.toContain('Second.');
});

test('a conversation that was taken back in two steps can be had again, until the next prompt', async () => {
  home.write('.tarn/commands/greet.md', 'Greet the owl');
  const terminal = await start();
  for (const name of ['First', 'Second', 'Third']) {
    server.addSteps({ text: `${name} answer.` });
    await terminal.type(`${name}\n`);
    await terminal.waitForText(`${name} answer.`);
  }
  // The second rewind starts from the state that the first one left, so there are two restores to
  // undo later.
  for (const prompt of ['#3 Third', '#2 Second']) {
    await terminal.type('/rewind\n');
    await terminal.waitForText(prompt);
    await terminal.type('\r');
    await terminal.waitForText('Restore conversation only');
    await terminal.type('\r');
    // The key has to reach the input line, not the dialog. It clears the prompt that the rewind
    // put back, or `/rewind` would be typed behind it.
    await terminal.waitUntil(({ lines }) => !lines.join().includes('Restore conversation only'));
    terminal.press('ctrl+c');
  }
  // What happens before the user returns is known afterwards, too.
  await terminal.type('!echo since-then\n');
  // The pattern wants the word at the start of an indented line, which the output has and the
  // echoed command has not.
  await terminal.waitForText(/^ +since-then/m);
  await terminal.waitForText('Type a prompt');
  await terminal.type('/rewind\n');
  await terminal.waitForText('Undo the last restore of the conversation');
  // The entry for the undo comes last in the list. One undo takes back both rewinds, and the
  // command that ran in between stays, behind the third answer.
  terminal.press('end');
  await terminal.type('\r');
  await terminal.waitForText('Third answer.');
  await terminal.waitForText('!echo since-then');
  // This is the request as it was sent the first time, before any rewind.
  const before = server.requests.find(it => it.lastMessage.includes('Third'))?.body.messages;
  server.addSteps({ text: 'Fourth answer.' });
  await terminal.type('/greet\n');
  await terminal.waitForText('Fourth answer.');
  // The provider has cached it.
  const after = server.requests.at(-1)!.body.messages;
  // The earlier messages must be the exact beginning of the new request. What was added since then
  // may only follow them.
  expect(after?.slice(0, before?.length)).toEqual(before);
  expect(JSON.stringify(after)).toMatch(/Third answer.*echo since-then.*Greet the owl/);
  await terminal.type('/rewind\n');
  await terminal.waitForText('#4 /greet');
  // The list is known to be open, as `#4` has just been seen in it, so the missing entry really
  // isn't offered any more.
  expect(terminal.screen().lines.join()).not.toContain('Undo the last');
  terminal.press('escape');
  await terminal.waitForText('Type a prompt');
  await terminal.type('/quit\n');
  await terminal.exit();
  const [, sessionId = ''] = /--resume ([0-9a-f-]{36})/.exec(terminal.output().toString()) ?? [];
  server.addSteps({ text: 'Fifth answer.' });
  await runTarn(['-p', 'go on', '--resume', sessionId], { home });
  // The resumed session must hold the answers that were taken back and had again, in their old
  // order.
  expect(server.requests.at(-1)!.bodyText).toMatch(/Second answer.*Third answer.*Fourth answer/);
});

test('a rewind names files outside of the project, and what it replaces comes back', async () => {
  const outside = join(home.home, 'notes.txt');
  home.write(outside, 'of the user');
  home.write('one.txt', 'zero');
  // Both files exist already, so the model reads them before it writes. A write to a file it
  // hasn't seen would not change it at the first call.
  server.addSteps(
    call('read_file', { file_path: join(home.project, 'one.txt') }),
    call('read_file', { file_path: outside }),
    write('one.txt', 'one'),
    call('write_file', { file_path: outside, content: 'changed' }),
    { text: 'Written.' },
  );
  const terminal = await openTarn(['--approval-mode', 'yolo'], { rows: 40 });
  await terminal.type('write both\n');
  await terminal.waitForText('Written.');
  // The file now differs from what the model wrote. The rewind goes back to `zero`, and this
  // version is what the undo has to bring back.
  home.write('one.txt', 'one, and a line of the user');
  await terminal.type('/rewind\n');
  await terminal.waitForText('#1 write both');
  await terminal.type('\r');
  await terminal.waitForText('Restore code and conversation');
  await terminal.type('\r');
  await terminal.waitForText('These files lie outside of the project:');
  await terminal.waitForText('~/notes.txt');
  await terminal.waitForText('❯ 1. Leave them as they are');
  // Enter takes the choice that is marked, so the file outside keeps `changed` and only one file
  // is counted as restored.
  await terminal.type('\r');
  await terminal.waitForText('Restored files: 1');
  expect([home.read('one.txt'), home.read(outside)]).toEqual(['zero', 'changed']);

  // Clears the prompt that the rewind put back into the input line.
  terminal.press('ctrl+c');
  await terminal.type('/rewind\n');
  await terminal.waitForText('Undo the last restore of files (1)');
  // No key moves the selection first, as the undo is already the marked entry here.
  await terminal.type('\r');
  await expect.poll(() => home.read('one.txt')).toBe('one, and a line of the user');
});

test('one window changes between sessions, copies one, and names it', async () => {
  server.addSteps({ text: 'I know the owl.' });
  // This session belongs to another process that has ended. The window finds it below by the words
  // of its first prompt.
  await runTarn(['-p', 'remember the owl'], { home });
  const terminal = await start();
  server.addSteps({ text: 'I know the fox.' });
  await terminal.type('remember the fox\n');
  await terminal.waitForText('I know the fox.');
  await terminal.type('/rename The fox\n');
  await terminal.waitForText('now called');

  await terminal.type('/resume remember the owl\n');
  await terminal.waitForText('I know the owl.');
  // Whoever scrolls back finds what stood on the screen before.
  expect(terminal.screen().scrollback.join('\n')).toContain('I know the fox.');
  server.addSteps({ text: 'An owl.' });
  await terminal.type('which animal?\n');
  await terminal.waitForText('An owl.');
  // The window has seen both animals, but a request may carry only the conversation it belongs to.
  // The check after the way back is the same with the owl.
  expect(server.requests.at(-1)!.bodyText).not.toContain('fox');

  await terminal.type('/branch\n');
  await terminal.waitForText('This is a copy');
  server.addSteps({ text: 'Still an owl.' });
  await terminal.type('and now?\n');
  await terminal.waitForText('Still an owl.');

  await terminal.type('/resume\n');
  await terminal.waitForText('Resume a session');
  // Typing narrows the list. The session shows up under the name that `/rename` gave it before the
  // window left it.
  await terminal.type('fox');
  await terminal.waitForText('The fox');
  await terminal.type('\r');
  await terminal.waitForText('I know the fox.');
  server.addSteps({ text: 'A fox.' });
  await terminal.type('and here?\n');
  await terminal.waitForText('A fox.');
  expect(server.requests.at(-1)!.bodyText).not.toContain('owl');

  // There is no ninth answer to copy. Without a number, the latest answer is taken.
  await terminal.type('/copy 9\n');
  await terminal.waitForText('no such answer');
  await terminal.type('/copy\n');
  await terminal.waitForText('Copied: the whole answer');
  // OSC 52 hands text to the terminal's clipboard in Base64. It leaves nothing on the screen, so
  // the raw output is searched.
  expect(terminal.output().toString()).toContain(
    `]52;c;${Buffer.from('A fox.').toString('base64')}`,
  );
  await terminal.close();
});

test('a conversation is saved under any name, and others can be deleted', async () => {
  server.addSteps({ text: 'Old.' });
  await runTarn(['-p', 'an old session'], { home });
  const terminal = await start();
  server.addSteps({ text: 'I know the newt.' });
  await terminal.type('remember the newt\n');
  await terminal.waitForText('I know the newt.');
  // The name has a space and a slash, so it couldn't serve as a plain file name as it stands.
  await terminal.type('/restore save my plan/1\n');
  await terminal.waitForText('Saved as');
  // Saving again under a taken name overwrites nothing: the copy that had the name is moved aside.
  // The second save yields `(older)`, and since that is taken too, the third yields `(older) 2`.
  await terminal.type('/restore save my plan/1\n');
  await terminal.waitForText('is now "my plan/1 (older)"');
  await terminal.type('/restore save my plan/1\n');
  await terminal.waitForText('is now "my plan/1 (older) 2"');
  await terminal.type('/restore my plan/1\n');
  await terminal.waitForText('goes on from');
  // Only white space may stand between prompt and answer, so the conversation is shown again
  // without the saving commands in it.
  expect(terminal.screen().lines.join('\n')).toMatch(/> remember the newt\s+✦ I know the newt\./);
  server.addSteps({ text: 'A newt.' });
  await terminal.type('which animal?\n');
  await terminal.waitForText('A newt.');
  expect(server.requests.at(-1)!.bodyText).toContain('I know the newt.');

  await terminal.type('/delete\n');
  await terminal.waitForText('an old session');
  await terminal.type('old');
  await terminal.waitForText(/old session/);
  await terminal.type('\r');
  await terminal.waitForText('gone for good');
  // The deletion waits for this answer. The list is then read by a new process, so it shows the
  // disk and not the window's memory.
  await terminal.type('1');
  await terminal.waitForText('Deleted sessions: 1');
  const { stdout } = await runTarn(['sessions', 'list'], { home });
  expect(stdout).not.toContain('an old session');
  await terminal.close();
});

test('a prompt behind "/clear" is for the new session, and the end names what was not run', async () => {
  const terminal = await start();
  // The first answer is held back until its release, which keeps the window busy while more is
  // typed.
  server.addSteps({ text: 'Old.', hold: 'old' }, { text: 'New.' });
  await terminal.type('a long task\n');
  // Without this wait, the keys could arrive before the long task has reached the model, and
  // nothing would have to queue.
  await server.waitForRequest(1);
  // A slow line delivers many keys at once, and Enter among them is one, too.
  terminal.write('/clear\ra short task\r');
  await terminal.waitForText('Waiting.');
  server.release('old');
  await terminal.waitForText('New.');
  // `/clear` has to run before the prompt queued behind it. Otherwise the short task would still
  // be sent with the old conversation.
  expect(server.requests.at(-1)!.bodyText).not.toContain('a long task');

  server.addSteps({ text: 'Never.', hold: 'never' });
  await terminal.type('another one\n');
  // The count runs through the whole test: the long task, the short one, and now this one.
  await server.waitForRequest(3);
  await terminal.type('!make all\n');
  await terminal.waitForText('Waiting.');
  await terminal.type('/quit\n');
  // This answer isn't released, so the queued command had no chance to run, and the user is told
  // so on leaving.
  await terminal.waitForText(/Not run any more:\s+!make all/);
  await terminal.exit();
});

test('where nothing can be saved, each session says so, and a change without a copy', async () => {
  // A plain file stands where a folder is needed, so nothing can be created beneath it: neither
  // the lock of a session nor the copy of a file.
  for (const name of ['session-locks', 'file-history']) {
    home.write(join(home.tarnHome, name), 'not a folder');
  }
  home.write('old.txt', 'old');
  const terminal = await start();
  // The first call shows the model what is there.
  server.addSteps(write('old.txt', 'new'), write('old.txt', 'new'), { text: 'Changed.' });
  await terminal.type('change it\n');
  await terminal.waitForText('Changed.');
  // The excluded sign starts an answer of the model, so the reason has to be found within the same
  // message and not somewhere further down.
  await terminal.waitForText(/without a copy, so \/rewind can't bring them back:[^✦]*file-history/);
  await terminal.type('/clear\n');
  await terminal.waitForText(/not saved\.[^>]*A new session has begun\.\s/);
  await terminal.close();
});

test('a restored conversation is there when it is resumed, also behind a question', async () => {
  const terminal = await start();
  server.addSteps({ text: 'I know the newt.' });
  await terminal.type('remember the newt\n');
  await terminal.waitForText('I know the newt.');
  await terminal.type('/restore save newt\n');
  await terminal.waitForText('Saved as');
  // The planned job matters later: because of it, `/restore` asks before it leaves the session.
  server.addSteps(call('cron_create', { cron: '0 9 * * *', prompt: 'Count' }), {
    text: 'Planned.',
  });
  await terminal.type('plan it\n');
  await terminal.waitForText('again and again: Count');
  await letKeyboardRest();
  await terminal.type('1');
  await terminal.waitForText('Planned.');
  await terminal.type('/restore newt\n');
  await terminal.waitForText('Leave this session?');
  await letKeyboardRest();
  await terminal.type('1');
  await terminal.waitForText('goes on from');
  await terminal.type('/quit\n');
  await terminal.exit();
  const [, sessionId = ''] = /--resume ([0-9a-f-]{36})/.exec(terminal.output().toString()) ?? [];
  // The id is the one printed at the end, after the restore. Resuming it must show the restored
  // conversation, not the session that made the plan.
  const resumed = await start('--resume', sessionId);
  await resumed.waitForText(/> remember the newt\s+✦ I know the newt\./);
});

/**
 * Each entry brings the window into a state, and the same work then has to succeed in all of them.
 * The second has already left a session in which a tool ran, so anything still tied to that
 * session would show.
 */
const WINDOWS = {
  'a fresh window': async () => {},
  'a window that has run a tool and gone on with a new session': async (
    terminal: TerminalDriver,
  ) => {
    server.addSteps(write('old.txt', 'old'), { text: 'Old.' });
    await terminal.type('write old\n');
    await terminal.waitForText('Old.');
    await terminal.type('/clear\n');
    await terminal.waitForText('A new session has begun.');
  },
};

test.each(Object.entries(WINDOWS))('everyday work in %s', async (_name, prepare) => {
  // The variables have to be in place before the window starts, as they are part of its
  // environment.
  Object.assign(home.env, { TARN_CODE_TEST_CRON_FAST: '1', TARN_CODE_TEST_CRON_DELAY_MS: '500' });
  const terminal = await start();
  await prepare(terminal);

  // What another session schedules first for the project comes here too.
  const task = { cron: '0 9 * * *', prompt: 'Count the boats', durable: true, recurring: true };
  server.addSteps(call('cron_create', task), { text: 'Planned.' });
  // The window is idle, so the queued steps go to this other process. The count then has to appear
  // in the window without anything typed there.
  await runTarn(['-y', '-p', 'plan it'], { home });
  await terminal.waitForText('1 scheduled');

  server.addSteps(write('one.txt', '1'), { text: 'First.' });
  await terminal.type('write one\n');
  await terminal.waitForText('First.');
  // The reminder fires at a time of its own. Its answer is bound to the words of the prompt, so it
  // can't be used up by another request.
  server.addSteps(
    call('cron_create', { cron: '* * * * *', prompt: 'Look at the tides', recurring: false }),
    { text: 'I will.' },
    { when: { lastMessage: 'Look at the tides' }, text: 'High water.' },
  );
  await terminal.type('remind me\n');
  await terminal.waitForText('Do you want to go ahead?');
  await letKeyboardRest();
  await terminal.type('1');
  await terminal.waitForText('High water.');

  server.addSteps(call('update_goal', { status: 'complete', reason: 'It stands' }), {
    text: 'It is done.',
  });
  const system = 'whether a coding agent may stop working';
  // A separate request judges whether the goal is reached. It is told apart by its system prompt
  // and gets a verdict in JSON instead of the next step in the queue.
  server.addSteps({ when: { system }, text: '{"decision":"accept","reason":"It stands."}' });
  await terminal.type('/goal the wall stands\n');
  await terminal.waitForText('Goal complete: the wall stands');

  await terminal.type('/branch\n');
  await terminal.waitForText('This is a copy');
  server.addSteps(write('one.txt', '2'), { text: 'Changed.' });
  await terminal.type('change it\n');
  await terminal.waitForText('Changed.');
  await terminal.type('/rewind\n');
  await terminal.waitForText('#1 write one');
  // Jumps to the first prompt, which was sent before the branch. The file didn't exist then, so it
  // has to be removed, and going back from `2` to `1` would not be enough.
  terminal.press('home');
  await terminal.type('\r');
  await terminal.waitForText('Restore code and conversation');
  await terminal.type('\r');
  await expect.poll(() => existsSync(join(home.project, 'one.txt'))).toBe(false);
  await terminal.close();
});

// What still reached an old service would write to the session that was left, or listen to it.
test('nothing that lives as long as the window keeps a service of the session it leaves', async () => {
  // The steps touch many services: files, a background command, a schedule and another agent. The
  // agent's prompt has an answer of its own, and the last step serves all requests that are left
  // over.
  server.addSteps(
    { when: { lastMessage: 'look around' }, text: 'Seen.' },
    write('one.txt', '1'),
    call('run_shell_command', { command: 'echo two', is_background: true }),
    call('cron_create', { cron: '0 9 * * *', prompt: 'look at the logs' }),
    call('agent', { description: 'look', prompt: 'look around' }),
    { times: 'always', text: 'Done.' },
  );
  const prompts = ['do a lot', '/goal the wall stands'];
  const [report] = await runForReports<LeftSessionReport>('e2e/support/leftSession.ts', prompts, {
    cwd: home.project,
    env: home.env,
  });
  // This makes sure that services were looked at in the first place. With an empty report, the
  // check below would pass without proving anything.
  expect(report?.left).toEqual(
    expect.arrayContaining(['chatRecordingService', 'goalRuntime', 'cronScheduler']),
  );
  expect(report?.kept).toEqual([]);
});
