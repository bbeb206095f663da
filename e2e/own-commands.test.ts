/*
 * Runs the program end to end with command files, prompts of a tool server and hooks, which turn a
 * typed slash command into a prompt for the model. Several tests take two roads: `ask` makes one
 * run without a screen and gives its exit code and streams, and `openTarn` types into a terminal
 * session. What reached the model is read from `server.requests`, which counts over both roads
 * within a test, so an index there depends on the runs before it. Answers are queued with
 * `server.addSteps` before the run that takes them.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { StreamDriver } from './support/streamDriver.ts';

useModelAndHome();

const ask = (prompt: string) => runTarn(['-p', prompt], { home, env: server.env });

/**
 * Holds an insertion as command files know it, and shell syntax. Either would create the file
 * `pwned` if something expanded it.
 */
const TRAPS = '!{touch pwned} ; touch pwned $(touch pwned)';

/**
 * The commit gives `git log -1 --format=%s HEAD` a known answer, `Count from one`. The command
 * file is written after the commit and isn't part of it.
 */
function writeFix(): void {
  home.write('NOTES.md', `Notes: ${TRAPS} @{secret}`);
  home.git('add', '.');
  home.git('commit', '--quiet', '--message', 'Count from one');
  home.write(
    '.tarn/commands/git/fix.md',
    '---\ndescription: Mend the last commit\n---\nMend "!{git log -1 --format=%s {{args}}}". !{echo {{args}}}\n@{NOTES.md}Be quick.',
  );
}

test('a command file brings in files and output, and nothing in them runs', async () => {
  writeFix();
  server.addSteps({ text: 'Mended.' }, { text: 'Mended again.' });
  expect(await ask('/git:fix HEAD')).toMatchObject({ code: 0, stdout: 'Mended.\n', stderr: '' });
  // With `HEAD` as its arguments, the first insertion gives the subject of the commit and the
  // second echoes `HEAD`. The traps and `@{secret}` arrive literally, so inserted text isn't
  // expanded a second time.
  const sent = `Mend "Count from one". HEAD\n\nContent from NOTES.md:\nNotes: ${TRAPS} @{secret}\nBe quick.`;
  expect(server.requests[0]?.lastMessage).toContain(sent);

  const screen = await openTarn();
  await screen.type('/git:f');
  await screen.waitForText('Mend the last commit');
  await screen.type('ix HEAD\n');
  await screen.waitForText('Mended again.');
  expect(server.requests[1]?.lastMessage).toContain(sent);

  // Here the traps are the arguments. `git log` fails on them, and one failed insertion holds back
  // the whole prompt, so the count stays at the two requests from before.
  const { stderr } = await ask(`/git:fix ${TRAPS}`);
  expect(stderr).toContain('Nothing was sent, because this command did not succeed: git log');
  expect(server.requests).toHaveLength(2);
  expect(existsSync(join(home.project, 'pwned'))).toBe(false);
});

test('a command file is offered as soon as it is written, however deep it lies', async () => {
  const screen = await openTarn();
  // The folders are not there yet either.
  home.write('.tarn/commands/one.md', 'First');
  await screen.type('/on');
  await screen.waitForText('First');
  home.write('.tarn/commands/a/b/other.md', 'Second');
  for (const _ of '/on') screen.press('backspace');
  // Folders become part of the name, joined by colons, so `a/b/other.md` is found under `/a:b`.
  await screen.type('/a:b');
  await screen.waitForText('Second');
});

test('rules and questions hold for the commands of a file', async () => {
  writeFix();
  home.write('.tarn/commands/make.md', 'Made: !{touch made && echo yes}');
  // Without a screen nobody can be asked, so the run fails and names the rule that would allow
  // `touch`. No step is queued, since nothing gets as far as the model.
  const refused = await ask('/make');
  expect(refused).toMatchObject({ code: 1, stdout: '' });
  expect(refused.stderr).toContain('`Bash(touch *)` in `permissions.allow`');

  server.addSteps({ text: 'Good.' });
  const screen = await openTarn();
  await screen.type('/make\n');
  await screen.waitForText('Run this command?');
  await letKeyboardRest();
  screen.press('enter');
  await screen.waitForText('Good.');
  expect(server.requests[0]?.lastMessage).toContain('Made: yes');
  await screen.close();

  // From here on a rule denies `git`. Both roads must hold the prompt back, so the one request of
  // `/make` stays the only one.
  home.write(`${home.tarnHome}/settings.json`, { permissions: { deny: ['Bash(git *)'] } });
  expect((await ask('/git:fix HEAD')).stderr).toMatch(
    /did not succeed: git log[\s\S]*Bash\(git \*\)/,
  );
  const denied = await openTarn();
  await denied.type('/git:fix HEAD\n');
  await denied.waitForText('Nothing was sent');
  expect(server.requests).toHaveLength(1);
});

test('a program that drives the session answers for them, too', async () => {
  home.write('.tarn/commands/make.md', 'Made: !{touch made && echo yes}');
  server.addSteps({ text: 'Good.' });
  const driver = new StreamDriver(home, [], server.env);
  await driver.ask('initialize');
  driver.prompt('/make');
  // The question goes to the driver as a request with the whole command line. The turn waits for
  // the answer, so that has to come before the result is awaited.
  const question = await driver.next(line => line['request']?.subtype === 'can_use_tool');
  expect(question['request'].input.command).toBe('touch made && echo yes');
  driver.answer(question, { decision: 'allow' });
  expect(await driver.result()).toMatchObject({ is_error: false, result: 'Good.' });
  expect(server.requests[0]?.lastMessage).toContain('Made: yes');
  expect(await driver.close()).toMatchObject({ code: 0 });
});

test("a stranger's project brings no commands", async () => {
  home.write('.tarn/commands/make.md', 'Made.');
  // In a folder without trust the command file counts as absent: `/make` is unknown, not refused.
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: 'DO_NOT_TRUST' });
  expect((await ask('/make')).stderr).toBe('Unknown command: /make. /help lists all.\n');
});

test('a prompt of a tool server is a command that names what is missing', async () => {
  home.write(`${home.tarnHome}/settings.json`, {
    mcpServers: { post: { command: process.execPath, args: [toolServerProgram, '{}'] } },
  });
  const { code, stderr } = await ask('/letter --to=Ada');
  expect(code).toBe(1);
  expect(stderr).toMatch(/^Missing: about\.[\s\S]*--to=…\s+Who gets it\n\s+--about=…/);
  server.addSteps({ text: 'Dear Ada.' }, { text: 'Dear Bob.' });
  // One argument by name and one without: the bare `Ada` fills `to`, which is still free.
  await ask('/letter --about="the rain" Ada');
  expect(server.requests[0]?.lastMessage).toContain('Write to Ada about the rain.');

  const screen = await openTarn();
  await screen.type('/lett');
  await screen.waitForText('Write a letter');
  await screen.type('er --t');
  await screen.waitForText('Who gets it');
  screen.press('tab');
  await screen.waitForText('/letter --to=');
  // Tab has written `--to=`, so `Bob` completes it, and the words that remain go to `about`
  // together, without quotes.
  await screen.type('Bob the long way home\n');
  await screen.waitForText('Dear Bob.');
  expect(server.requests[1]?.lastMessage).toContain('Write to Bob about the long way home.');
});

test('a hook that refuses what a command has made gives the prompt line back', async () => {
  home.write('.tarn/commands/make.md', 'Make {{args}}.');
  const reason = 'Not on Fridays.';
  // The hook blocks only if its input holds the finished prompt `Make tea.`. If it were given the
  // typed `/make tea`, `grep` would find nothing and the prompt would be sent.
  const check = `grep -q '"prompt":"Make tea."' && echo '{"decision":"block","reason":"${reason}"}'`;
  home.write(`${home.tarnHome}/settings.json`, {
    hooks: {
      UserPromptExpansion: [{ matcher: 'make', hooks: [{ type: 'command', command: check }] }],
    },
  });
  expect(await ask('/make tea')).toMatchObject({
    code: 1,
    stdout: '',
    stderr: expect.stringContaining(reason),
  });
  const screen = await openTarn();
  await screen.type('/make tea\n');
  await screen.waitForText(reason);
  await screen.waitForText(/> \/make tea *\n/);
  expect(server.requests).toEqual([]);
});
