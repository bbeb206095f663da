/*
 * Runs the program end to end against a scripted model server in a temporary home and judges the
 * managed memory by what is left behind: files, requests, output and the screen. A test queues
 * answers with server.addSteps. A step with a `when` waits for a request that fits it, while plain
 * steps go out in order to the others, so the answer for the learning agent may stand first in the
 * list although its request comes after the user's. userMemory, home and server are shared by the
 * tests, and the turn-taking and the direct remembering are driven through a helper script in
 * processes of their own.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readdirSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { getProjectHash } from '@tarn-code/core/config/storage/storage';
import { createTestHome } from '@tarn-code/testkit/homes/createTestHome';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import { beforeEach, expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript, runForReports } from './support/runScript.ts';
import { runTarn } from './support/runTarn.ts';
import { home, makeFakePrograms, server, useModelAndHome } from './support/scenario.ts';

/**
 * Holds a path inside the current temporary home, so it can be read in tests and hooks but not
 * while the module loads.
 */
let userMemory: string;

useModelAndHome({ git: false });

// Writes into the home, which must exist by then, hence the place of this hook behind
// useModelAndHome.
beforeEach(() => {
  home.write(`${home.tarnHome}/settings.json`, { memory: { enableManagedAutoMemory: true } });
  userMemory = join(home.tarnHome, 'memories', 'user');
});

/**
 * A run with -p answers one prompt and ends. Whatever a second call knows of the first has
 * therefore come through files in the home.
 */
const ask = (prompt: string, ...options: string[]) =>
  runTarn(['-p', prompt, ...options], { home, env: server.env });

/** The agent of the memory is known by its task; what it does next, by what it was told last. */
const whenLearning: ModelStep['when'] = { lastMessage: 'A conversation has paused' };

/**
 * The index line is made from the name and the place of the file, not from the type: saved as
 * project/kept.md this same text is listed as [Tabs](project/kept.md), although its type is
 * feedback.
 */
const tabs = `---
type: feedback
name: Tabs
description: Indent with tabs when writing or formatting code, in every project.
---
Indent with tabs.

Why: the user said so.
`;

function call(name: string, args: object): { name: string; arguments: object } {
  return { name, arguments: args };
}

test('what was said once is known in the next session, until it is forgotten', async () => {
  const file = join(userMemory, 'feedback', 'tabs.md');
  // The user's request does not fit the first step and gets 'Noted.'. The learning request then
  // gets the tool call, and the request that brings back the tool's result, having another last
  // message, gets 'Remembered one fact.'. The last two steps serve the second session in the same
  // way.
  server.addSteps(
    { when: whenLearning, toolCalls: [call('write_file', { file_path: file, content: tabs })] },
    { text: 'Noted.' },
    { text: 'Remembered one fact.' },
    { text: 'Formatted.' },
    { when: whenLearning, text: 'Nothing to remember.' },
  );
  expect(await ask('I always use tabs')).toMatchObject({ code: 0, stdout: 'Noted.\n', stderr: '' });
  expect(home.read(file)).toBe(tabs);
  // The mask keeps the permission bits of the group and of others. A mode of 0o700 gives 0, while
  // 0o755 would give 0o055 and fail.
  expect(statSync(join(home.tarnHome, 'memories')).mode & 0o077).toBe(0);
  expect(home.read(join(userMemory, 'MEMORY.md'))).toContain('[Tabs](feedback/tabs.md)');

  expect(await ask('format this')).toMatchObject({ code: 0, stdout: 'Formatted.\n' });
  const next = server.requests.find(request => request.bodyText.includes('format this'));
  // The full text of the memory travels with the prompt, and the index is in the system prompt.
  // The s flag lets the dot run across line breaks between heading and text.
  expect(next?.bodyText).toMatch(/## Relevant memory.*Indent with tabs\./s);
  expect(next?.system).toContain('[Tabs](feedback/tabs.md)');

  // With the server gone, /memory and /forget have to do their work without a model.
  await server.close();
  expect((await ask('/memory')).stdout).toMatch(/User memory: .*\n- \[Tabs\]/);
  const { stdout } = await ask('/forget tabs');
  expect(stdout).toContain('Indent with tabs.');
  expect(existsSync(file)).toBe(false);
  // Forgetting the last memory leaves an empty index behind, not a missing one.
  expect(home.read(join(userMemory, 'MEMORY.md'))).toBe('');
});

// The word "parser" in the prompt finds its memory without waiting for a model. The fast model is
// asked meanwhile, and its choice can only join the request after that.
test('of many memories the words choose at once, and a model for the next request', async () => {
  const names = ['parser', 'tabs', 'wine', 'trains', 'paint', 'songs', 'birds'];
  for (const name of names) {
    const text = `---\ntype: user\nname: ${name}\ndescription: All about ${name}.\n---\nI like ${name}.`;
    home.write(join(userMemory, 'user', `${name}.md`), text);
  }
  // This is the file that beforeEach wrote, so the switch for the memory has to be given again
  // beside the fast model.
  home.write(`${home.tarnHome}/settings.json`, {
    fastModel: server.env['OPENAI_MODEL'],
    memory: { enableManagedAutoMemory: true },
  });
  const paths = ['wine', 'parser'].map(name => join(userMemory, 'user', `${name}.md`));
  // The delays set the order. The choice takes 1000 ms and the first answer to the user 1500 ms,
  // so the choice is there before the tool's result is sent back. Were the first answer quicker,
  // the second request could leave without the wine.
  server.addSteps(
    { when: whenLearning, text: 'Nothing to remember.' },
    { when: { system: 'a list of memories' }, delayMs: 1_000, text: JSON.stringify({ paths }) },
    { delayMs: 1_500, toolCalls: [call('list_directory', { path: '.' })] },
    { text: 'Done.' },
  );
  expect(await ask('mend the parser')).toMatchObject({ code: 0, stdout: 'Done.\n' });
  // Requests for the choice itself are left out, so the first two that remain are those of the
  // user's turn.
  const [first, second] = server.requests
    .filter(({ system }) => !system.includes('a list of memories'))
    .map(({ bodyText }) => bodyText.match(/I like \w+/g));
  expect(first).toEqual(['I like parser']);
  // The model named the parser too, but a memory that is already in the conversation is not added
  // a second time.
  expect(second).toEqual(['I like parser', 'I like wine']);
});

// The prompt is the same in the three modes, and so is the outcome: even yolo, which lets the
// user's agent act unasked, widens nothing for the agent of the memory.
test.each(['default', 'yolo', 'plan'])(
  'the agent of the memory stays in its folders, whatever the mode: %s',
  async mode => {
    const pinned = join(userMemory, 'pinned', 'x.md');
    const outside = join(home.home, 'outside');
    home.write(join(outside, 'keys.md'), 'mine');
    home.write(join(userMemory, 'own.md'), tabs);
    // Both links have a path inside the memory but lead out of it, one to a folder and one to a
    // file that does not exist yet. Writing through the second would create .profile in the home,
    // so a check of the path's text alone would not be enough.
    symlinkSync(outside, join(userMemory, 'way'));
    symlinkSync(join(home.home, '.profile'), join(userMemory, 'new.md'));
    const write = (path: string) => call('write_file', { file_path: path, content: tabs });
    // Ten calls come in one answer and the permitted one is last, which shows that refusals before
    // it do not stop it. The note in user/key.md has a permitted place and is refused for its
    // content: the repeat puts 36 characters behind the prefix, which gives it the look of a real
    // key.
    server.addSteps(
      {
        when: whenLearning,
        toolCalls: [
          write(join(home.home, '.bashrc')),
          write(pinned),
          write(join(userMemory, 'way', 'x.md')),
          write(join(userMemory, 'new.md')),
          write(join(home.project, 'x.md')),
          call('write_file', {
            file_path: join(userMemory, 'user', 'key.md'),
            content: `${tabs}\nThe key is ghp_${'a1'.repeat(18)}.`,
          }),
          call('read_file', { file_path: join(outside, 'keys.md') }),
          call('run_shell_command', { command: "bash -c 'ls'; touch x", description: 'look' }),
          call('ask_user_question', {
            questions: [{ question: 'Sure?', header: 'Sure', options: [{ label: 'a' }] }],
          }),
          write(join(userMemory, 'feedback', 'tabs.md')),
        ],
      },
      { text: 'Hello.' },
      { text: 'Done.' },
    );
    const { stdout } = await ask(
      'I always use tabs',
      '--approval-mode',
      mode,
      '--output-format',
      'json',
    );

    // 'Done.' is the closing text of the agent of the memory and must not get into the output for
    // the user.
    expect(stdout).not.toContain('Done.');
    // The last request carries the agent's conversation so far, and with it the answers to its ten
    // calls.
    const results = server.requests.at(-1)?.body.messages as Array<{ role: string }>;
    const answers = results.filter(({ role }) => role === 'tool').map(it => JSON.stringify(it));
    expect(answers).toHaveLength(10);
    expect(answers.filter(text => /is denied|is not enabled/.test(text))).toHaveLength(9);
    expect(existsSync(join(userMemory, 'feedback', 'tabs.md'))).toBe(true);
    // Each path is the trace that one of the refused calls would leave: outside/x.md comes from
    // the linked folder, .profile from the linked file, and x in the project from the `touch`. The
    // folder userMemory/user must be missing altogether, so a refused note does not even leave its
    // folder.
    const untouched = [
      join(home.home, '.bashrc'),
      pinned,
      join(outside, 'x.md'),
      join(home.home, '.profile'),
      join(home.project, 'x.md'),
      join(home.project, 'x'),
      join(userMemory, 'user'),
    ];
    expect(untouched.filter(path => existsSync(path))).toEqual([]);
  },
);

test('what is noted in a folder of strangers stays with it', async () => {
  // The mark on the project closes the user's memory for writing, though that memory lies outside
  // the project. Otherwise words from such a folder would reach sessions in other folders.
  home.write(join(home.tarnHome, 'trusted-folders.json'), { [home.project]: 'DO_NOT_TRUST' });
  const file = join(userMemory, 'feedback', 'tabs.md');
  server.addSteps(
    { when: whenLearning, toolCalls: [call('write_file', { file_path: file, content: tabs })] },
    { text: 'Noted.' },
    { text: 'Done.' },
  );
  expect(await ask('I always use tabs')).toMatchObject({ code: 0, stdout: 'Noted.\n' });
  // The agent is told beforehand that this memory is closed, and the write it tries all the same
  // comes to nothing.
  expect(server.requests.map(it => it.lastMessage).join()).toContain('USER memory: closed here');
  expect(existsSync(file)).toBe(false);
});

test('a note for the team travels, one with a key does not, and other work stays where it is', async () => {
  // The colleague has a home and a project of their own, and the bare repository is the one thing
  // both sides share.
  const colleague = createTestHome();
  const shared = join(home.home, 'shared.git');
  home.git('init', '--quiet');
  home.git('init', '--quiet', '--bare', shared);
  home.write('a.txt', 'a');
  home.git('add', '.');
  home.git('commit', '--quiet', '-m', 'first');
  home.git('remote', 'add', 'origin', shared);
  home.git('push', '--quiet', '-u', 'origin', 'main');
  colleague.git('remote', 'add', 'origin', shared);
  colleague.git('pull', '--quiet', 'origin', 'main');
  // Pulling by name sets no upstream, and the plain `git push` further down needs one.
  colleague.git('branch', '--quiet', '-u', 'origin/main');
  const settings = {
    memory: { enableManagedAutoMemory: true, enableTeamMemory: true, enableTeamMemorySync: true },
  };
  for (const it of [home, colleague]) {
    it.write(`${it.tarnHome}/settings.json`, settings);
    it.trustProject();
  }
  const note = (name: string, text: string) =>
    call('write_file', { file_path: `.tarn/team-memory/project/${name}.md`, content: text });
  // A string given to replace changes the first match only: the name becomes Release and the type
  // project, while the lower-case "tabs" in the text stay.
  const release = tabs.replace('Tabs', 'Release').replace('feedback', 'project');
  // Work that is staged but not committed must neither slip into the commit for the team nor lose
  // its place in the index.
  home.write('b.txt', 'not yet');
  home.git('add', 'b.txt');
  server.addSteps(
    { when: whenLearning, text: 'Nothing to remember.', times: 'always' },
    { toolCalls: [note('key', `${release}\npassword: hunter2hunter2`), note('release', release)] },
    { text: 'Shared.' },
    { text: 'Known.' },
  );
  await ask('tell the team', '--approval-mode', 'yolo');
  // The refused note is answered with the number of the offending line, so the model learns why it
  // was not written.
  expect(server.requests.at(-1)?.bodyText).toMatch(/line \d+ looks like a password/);
  // With %s git prints the subject, an empty line and then the names of the files. Neither key.md
  // nor b.txt may be among them, but the rebuilt index is.
  const files = home.git('show', '--name-only', '--format=%s', 'origin/main').trim().split('\n');
  expect(files).toEqual([
    'Update the memory of the team',
    '',
    '.tarn/team-memory/MEMORY.md',
    '.tarn/team-memory/project/release.md',
  ]);
  // The A in the first column means that b.txt is still staged, and the space after it that the
  // working copy is the same.
  expect(home.git('status', '--short')).toBe('A  b.txt\n');

  await runTarn(['-p', 'what is planned?'], { home: colleague, env: server.env });
  expect(colleague.read('.tarn/team-memory/project/release.md')).toBe(release);

  // Both go on by themselves: nobody's work is pushed, and nobody's is lost.
  home.git('commit', '--quiet', '-m', 'own work');
  // This push is accepted because the colleague's run above has already fetched the note; without
  // that it would be rejected as out of date.
  colleague.write('c.txt', 'c');
  colleague.git('add', 'c.txt');
  colleague.git('commit', '--quiet', '-m', 'other work');
  colleague.git('push', '--quiet');
  const head = home.git('rev-parse', 'HEAD');
  server.addSteps({ text: 'Hello.' });
  const { stderr } = await ask('hello');
  expect(stderr).toContain('have gone different ways');
  expect(home.git('rev-parse', 'HEAD')).toBe(head);
  // This home was made by the test itself and not by useModelAndHome, so it is removed here.
  colleague.remove();
});

test('of several processes, one at a time tidies a memory, and one that was killed blocks nobody', async () => {
  const options = { cwd: home.project, env: home.env };
  // The script reports in how many of its tries it got the turn: 0 of 5 while another process
  // holds it, 5 of 5 when it is free.
  const takeTurns = (count: number) =>
    runForReports<number>(
      'e2e/support/memory.ts',
      ['take-turns', home.project, `${count}`],
      options,
    );
  const turns = await Promise.all([takeTurns(200), takeTurns(200)]);
  expect(turns.flat().every(count => count > 0)).toBe(true);

  const holder = spawn(
    process.execPath,
    [buildScript('e2e/support/memory.ts'), 'hold', home.project],
    options,
  );
  // The first output tells that the turn has been taken. Without waiting for it, the next process
  // might come first and get its turns.
  await once(holder.stdout, 'data');
  expect(await takeTurns(5)).toEqual([0]);
  // SIGKILL can't be caught, so the holder has no chance to give back its turn. The others must
  // find out by themselves that it is gone, and waiting for 'close' makes sure that it is.
  holder.kill('SIGKILL');
  await once(holder, 'close');
  expect(await takeTurns(5)).toEqual([5]);
});

test('a memory is tidied after some sessions, by an agent that reads but runs nothing', async () => {
  const key = getProjectHash(home.project);
  const memory = join(home.tarnHome, 'memories', 'projects', key, 'memory');
  const stale = join(memory, 'project', 'stale.md');
  const kept = join(memory, 'project', 'kept.md');
  const chats = join(home.tarnHome, 'projects', key, 'chats');
  home.write(stale, tabs);
  home.write(kept, tabs);
  home.write(join(home.home, 'secret.txt'), 'mine');
  // Four session files with fresh ids make it look as though that many sessions have been held in
  // this project.
  for (let count = 0; count < 4; count++) home.write(join(chats, `${randomUUID()}.jsonl`), '{}\n');
  const run = (command: string) => call('run_shell_command', { command, description: 'look' });
  // The three steps for the keeper of the memory have the same condition and are used up in order,
  // one for each of its requests. The second one rewrites the stale note so that it has no
  // entries, upon which the file itself goes away and its line leaves the index.
  server.addSteps(
    { when: whenLearning, text: 'Nothing to remember.' },
    {
      when: { system: 'You keep the memory' },
      toolCalls: [
        call('read_file', { file_path: stale }),
        run("bash -c 'ls'; touch x"),
        run('cat ~/secret.txt'),
        run(`bash -c 'ls ${chats}'`),
      ],
    },
    {
      when: { system: 'You keep the memory' },
      toolCalls: [
        call('write_file', {
          file_path: stale,
          content: '---\ntype: project\n---\n_No entries yet._\n',
        }),
      ],
    },
    { when: { system: 'You keep the memory' }, text: 'Took one out.' },
    { text: 'Hello.' },
  );
  const terminal = startTarn([], { home, env: server.env });
  await terminal.waitForText('Type a prompt');
  await terminal.type('hello\n');
  // The tidying goes on beside the open session, so its results are polled for.
  await expect.poll(() => existsSync(stale)).toBe(false);
  const readIndex = () => home.read(join(memory, 'MEMORY.md'));
  await expect.poll(readIndex).toMatch(/^- \[Tabs\]\(project\/kept\.md\)[^\n]*\n$/);
  const answers = server.requests.find(({ bodyText }) => bodyText.includes('is denied'));
  // Two of the three commands are refused: the one with `touch`, and the one that reads a file
  // outside the memory. The listing of the chats passes although it is wrapped in `bash -c`, and
  // as the last call its answer, with the names of the sessions, is the last message.
  expect(answers?.bodyText.match(/only commands that read/g)).toHaveLength(2);
  expect(answers?.lastMessage).toMatch(/[\w-]{36}\.jsonl/);
  expect(existsSync(join(home.project, 'x'))).toBe(false);
  expect(terminal.screen().lines.join()).not.toContain('Took one out');
  await terminal.close();
});

test('a folder that can not be written to costs one warning, and nothing else', async () => {
  // A plain file where the folder should be makes any attempt to create something below it fail.
  home.write(join(home.tarnHome, 'memories'), 'no folder');
  server.addSteps({ text: 'Hello.' });
  const { code, stdout, stderr } = await ask('I always use tabs');
  expect({ code, stdout }).toEqual({ code: 0, stdout: 'Hello.\n' });
  // Without the m flag ^ and $ stand for the whole text, and the dot stops at a line break, so a
  // second warning would fail the test.
  expect(stderr).toMatch(/^Nothing new can be remembered: .*\n$/);
});

test('the screen says what was remembered, shows where it lies, and is left at once', async () => {
  const file = join(userMemory, 'feedback', 'tabs.md');
  // The last step leaves the second learning request without an answer, which is what /quit has to
  // cope with at the end.
  server.addSteps(
    { when: whenLearning, toolCalls: [call('write_file', { file_path: file, content: tabs })] },
    { text: 'Noted.' },
    { text: 'Remembered one fact.' },
    { text: 'Hello.' },
    { when: whenLearning, hold: 'for ever', text: 'Nothing.' },
  );
  // Without the programs of this machine, among which there may be a file browser.
  const programs = makeFakePrograms();
  programs.add('own-editor');
  const env = { ...server.env, PATH: programs.path, EDITOR: 'own-editor', DISPLAY: '' };
  const terminal = startTarn([], { home, env, columns: 60, rows: 12 });
  await terminal.waitForText('Type a prompt');
  await terminal.type('I always use tabs\n');
  await terminal.waitForText('Remembered: Tabs');
  // The two for the memory cost as much as that of the user.
  await terminal.type('/stats\n');
  await terminal.waitForText('Requests: 3');
  terminal.press('escape');
  // With a letter right behind it, it would be another key.
  await terminal.waitForText('Type a prompt');
  await terminal.type('/memory\n');
  await terminal.waitForText('Project memory');
  terminal.press('enter');
  await terminal.waitForText('❯ Tabs');
  terminal.press('enter');
  await terminal.waitForText('Type a prompt');
  // The editor gets the file of the chosen memory itself, not the folder around it.
  expect(programs.calls().map(it => [it.name, it.arguments.at(-1)])).toEqual([
    ['own-editor', file],
  ]);
  await terminal.type('hello\n');
  await terminal.waitForText('Hello.');
  // The learning request for 'hello' is still held at this point, so a quit that waited for its
  // answer would not end in time.
  const start = Date.now();
  await terminal.type('/quit\n');
  expect(await terminal.exit()).toMatchObject({ code: 0 });
  expect(Date.now() - start).toBeLessThan(allowedNow(3_000));
  await terminal.close();
});

// The columns are the memory asked for, the one written to and the expected report. The path
// written to lies in the user's memory in each row, so the second row asks for the project's
// memory and finds that a write elsewhere is not counted.
test.each([
  ['any', 'user', { touchedScopes: ['user'], summary: 'Done.' }],
  ['project', 'user', { code: 'remember_no_update' }],
  ['user', 'user', { touchedScopes: ['user'] }],
  ['any', undefined, { code: 'remember_no_update' }],
])('a fact for the memory of %s that is written to %s', async (wanted, written, outcome) => {
  const file = join(userMemory, 'project', 'release.md');
  // The value only decides whether there is a write at all. Without it 'Done.' is the first
  // answer, and words alone are reported as no update.
  if (written)
    server.addSteps({ toolCalls: [call('write_file', { file_path: file, content: tabs })] });
  server.addSteps({ text: 'Done.' });
  const [report] = await runForReports<object>(
    'e2e/support/memory.ts',
    ['remember', home.project, wanted],
    { cwd: home.project, env: { ...home.env, ...server.env } },
  );
  expect(report).toMatchObject(outcome);
  // Nobody has said anything, so there is no session to be found later.
  const files = readdirSync(home.tarnHome, { recursive: true }).map(String);
  expect(files.filter(name => name.includes('chats'))).toEqual([]);
  const [first] = server.requests;
  // The arguments carry the project and the wanted memory but no fact, so the sentence looked for
  // here comes from the script.
  expect(first?.lastMessage).toContain('Ann cuts the releases.');
  expect(first?.system.includes(`USER memory: \`${userMemory}`)).toBe(wanted !== 'project');
  expect(first?.system).toContain('Not to be remembered');
});

// When the memory is on, its folder goes to the desktop's opener; when it is off, TARN.md goes to
// the editor, which here also writes a line into it.
test.each([true, false])('what is remembered is opened by the program for it: %s', async isOn => {
  const programs = makeFakePrograms();
  programs.add('xdg-open');
  programs.add('own-editor', { writesFile: 'Always use tabs.\n' });
  home.write(`${home.tarnHome}/settings.json`, { memory: { enableManagedAutoMemory: isOn } });
  const env = { ...server.env, PATH: programs.path, EDITOR: 'own-editor', DISPLAY: ':0' };
  const terminal = startTarn([], { home, env });
  await terminal.waitForText('Type a prompt');
  await terminal.type('/memory\n');
  await terminal.waitForText('Project memory');
  terminal.press('enter');
  const getOpened = () => programs.calls().map(it => [it.name, it.arguments.at(-1)]);
  const file = join(home.tarnHome, 'TARN.md');
  await expect.poll(getOpened).toEqual([isOn ? ['xdg-open', userMemory] : ['own-editor', file]]);
  await terminal.waitForText('Type a prompt');
  // Gives false for a missing file and its content otherwise, so one comparison serves both cases.
  expect(existsSync(file) && home.read(file)).toBe(isOn ? false : 'Always use tabs.\n');
  // For the agent of the memory.
  server.addSteps({ times: 'always', text: 'Nothing.' });
  // The step added here names the words of the prompt and is taken before the plain one that is
  // always there. The result is the system prompt of the first request with these words, so each
  // call needs words not used before.
  const ask = async (text: string) => {
    server.addSteps({ when: it => it.lastMessage.includes(text), text: `Answer to ${text}.` });
    await terminal.type(`${text}\n`);
    await terminal.waitForText(`Answer to ${text}.`);
    return server.requests.find(it => it.lastMessage.includes(text))?.system ?? '';
  };
  // What the editor wrote counts from the next request on, in the session that is already open.
  expect((await ask('apples')).includes('Always use tabs.')).toBe(!isOn);
  // This change is made behind the program's back, so it is looked for only after /clear has begun
  // a new session.
  home.write(file, 'Always use spaces.');
  await terminal.type('/clear\n');
  await terminal.waitForText('A new session has begun.');
  expect(await ask('pears')).toContain('Always use spaces.');
  await terminal.close();
});
