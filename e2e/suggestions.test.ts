/*
 * Runs the program in a terminal against a scripted model server, and checks both the prompt it
 * suggests after a turn and the work it begins on that suggestion before the user sends it. Steps
 * queued with server.addSteps answer the model's requests, so the indexes into server.requests
 * follow from the order of the steps. A suggest call uses requests 0 to 2 for two turns and 3 for
 * the guess, so work done ahead begins at 4. The helpers share the module's terminal, which start
 * or a beforeEach hook has to set before suggest or takeAndSend is called.
 */
import { readdirSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ModelRequest, ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { home, letKeyboardRest, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { shareTarn } from './support/sharedTarn.ts';

let terminal: TerminalDriver;

/**
 * Settings are written before the program opens, so a test chooses its ui options here and not in
 * a running session. The new driver replaces the shared one; a test that still needs the old one
 * must keep its own reference.
 */
async function start(ui: object, ...options: string[]): Promise<TerminalDriver> {
  home.write(join(home.tarnHome, 'settings.json'), { ui });
  terminal = await openTarn(options);
  return terminal;
}

/** Keys that come at once, with a Return among them, look like a paste. */
const KEY_PAUSE_MS = 300;

/**
 * Tab puts the suggestion into the input and Return sends it. Without the pause between them the
 * two keys would pass for a paste, and the prompt would not be sent.
 */
async function takeAndSend(): Promise<void> {
  terminal.press('tab');
  await wait(KEY_PAUSE_MS);
  terminal.press('enter');
}

/**
 * Tells a request for a suggestion from a turn of the conversation by the wording of its last
 * message, so a change to that wording in the program has to be made here too.
 */
const isGuess = ({ lastMessage }: ModelRequest) =>
  lastMessage.includes('will most likely type next');

/**
 * Because `when` comes after the spread, `more` can add things such as a hold but cannot make the
 * step answer an ordinary turn.
 */
const guess = (suggestion: string, more: Partial<ModelStep> = {}): ModelStep => ({
  text: JSON.stringify({ suggestion }),
  ...more,
  when: isGuess,
});

/** What the provider's cache goes by. */
const getBeginning = ({ body: { messages = [], tools } }: ModelRequest, count: number) =>
  JSON.stringify([tools, messages.slice(0, count)]);

const call = (name: string, args: object) => ({ name, arguments: args });

const WORKS_AHEAD = { promptSuggestions: true, speculation: true };

async function reachSuggestion(mode: string, ...work: ModelStep[]): Promise<TerminalDriver> {
  await start(WORKS_AHEAD, '--approval-mode', mode);
  return suggest(...work);
}

/** Two turns, and a suggestion after them on which work begins at once. */
async function suggest(...work: ModelStep[]): Promise<TerminalDriver> {
  // Tests that share a project may find files left by an earlier one, so the tree is put back and
  // committed. The commit may then hold no change, which git refuses without --allow-empty. A
  // clean `git status` later proves that nothing reached the project.
  rmSync(join(home.project, 'new'), { recursive: true, force: true });
  home.write('a.txt', 'one\n');
  home.write('b.txt', 'two\n');
  home.git('add', '.');
  home.git('commit', '--quiet', '--allow-empty', '-m', 'Start');
  // The first turn takes two requests, one for the tool calls and one for the reply after their
  // results. The second turn takes one, and the guess follows it as request 3.
  server.addSteps(
    {
      toolCalls: ['a.txt', 'b.txt'].map(name => call('read_file', { file_path: name })),
    },
    { text: 'Both are read.' },
    { text: 'The plan is ready.' },
    guess('change the files now'),
    ...work,
  );
  await terminal.type('read the files\n');
  await terminal.waitForText('Both are read.');
  await terminal.type('make a plan\n');
  await terminal.waitForText('change the files now');
  return terminal;
}

const edit = (file: string, from: string, to: string) =>
  call('edit', { file_path: file, old_string: from, new_string: to });

/**
 * The third step builds on the first two: a.txt goes from one to first to 1st, and new/c.txt from
 * third to 3rd. Its edits can match only if work done ahead sees its own earlier changes, although
 * the project itself is still untouched.
 */
const WORK: ModelStep[] = [
  { toolCalls: [edit('a.txt', 'one', 'first'), edit('b.txt', 'two', 'second')] },
  { toolCalls: [call('write_file', { file_path: 'new/c.txt', content: 'third\n' })] },
  { toolCalls: [edit('a.txt', 'first', '1st'), edit('new/c.txt', 'third', '3rd')] },
  { text: 'All three are changed.' },
];

/**
 * Lists what work done ahead keeps on disk. A directory that does not exist yet counts as empty,
 * so tests can poll this before and after any work.
 */
const overlays = () => {
  try {
    return readdirSync(join(home.tarnHome, 'tmp', 'ahead'));
  } catch {
    return [];
  }
};

describe('in an interface of its own', () => {
  useModelAndHome();

  test('a likely prompt stands in the input until the user takes it or knows better', async () => {
    server.addSteps(
      { text: 'The plan is ready.' },
      { text: 'Step one is done.' },
      guess('go on with step two'),
      { text: 'Step two is done.' },
      guess('!rm -rf .'),
      { text: 'Step three is done.' },
      guess('never to be read', { hold: 'never' }),
      { text: 'It is Tuesday.' },
    );
    const { type, waitForText } = await start({ promptSuggestions: true });
    await type('make a plan\n');
    await waitForText('The plan is ready.');
    await type('do step one\n');
    await waitForText('Step one is done.');
    await waitForText('go on with step two');
    // Request 0 is the plan, 1 is step one and 2 asks for the suggestion. The question must start
    // with everything that step one sent, so that the provider's cache can be used again.
    const [, main, question] = server.requests;
    const count = main!.body.messages!.length;
    expect(getBeginning(question!, count)).toBe(getBeginning(main!, count));
    // Return sends nothing before the text is in the input.
    terminal.press('enter');
    await wait(KEY_PAUSE_MS);
    await takeAndSend();
    await waitForText('Step two is done.');
    expect(server.requests[3]?.lastMessage).toBe('go on with step two');

    // The guess has to be answered before the next prompt is typed. A prompt sent earlier could
    // close the request, and the check that the shell command is not shown would then prove
    // nothing.
    await server.waitUntil(() => server.requests[4]?.answeredAt);
    await type('do step three\n');
    await waitForText('Step three is done.');
    expect(terminal.output().toString()).not.toContain('rm -rf');

    // waitForRequest counts from one, so this is server.requests[6]. No one releases its hold; it
    // ends because the user sends a prompt of his own.
    const open = await server.waitForRequest(7);
    await type('what day is it?\n');
    await server.waitUntil(() => open.closedEarlyAt);
    await waitForText('It is Tuesday.');
    expect(server.requests[7]?.lastMessage).toBe('what day is it?');
  });

  test('work that was done ahead counts only when its prompt is sent', async () => {
    const { type, waitForText } = await reachSuggestion('auto-edit', ...WORK, guess(''), {
      text: 'You are welcome.',
    });
    // The four steps of WORK are requests 4 to 7, so an answer to request 8, the next guess, means
    // that the work is complete.
    await server.waitUntil(() => server.requests[8]?.answeredAt);
    const [, , main, , ahead] = server.requests;
    const count = main!.body.messages!.length;
    expect(getBeginning(ahead!, count)).toBe(getBeginning(main!, count));
    // At this point the changes exist only in the overlay; the files in the project change once
    // the prompt is sent.
    expect(home.git('status', '--porcelain')).toBe('');
    expect(overlays()).toHaveLength(1);
    await takeAndSend();
    await waitForText('All three are changed.');
    expect(['a.txt', 'b.txt', 'new/c.txt'].map(home.read)).toEqual(['1st\n', 'second\n', '3rd\n']);
    // Removing the overlay may finish after the reply is on the screen, hence the poll.
    await expect.poll(overlays).toEqual([]);
    await type('thank you\n');
    await waitForText('You are welcome.');
    // The adopted work brings its prompt along with it. Finding the prompt twice would mean that
    // sending had added it to the conversation again.
    const { bodyText } = server.requests.at(-1)!;
    expect(bodyText.match(/change the files now/g)).toHaveLength(1);
    expect(bodyText).toContain('All three are changed.');

    // The transcript holds it once, as the resumed session shows, and knows how the files were.
    await type('/quit\n');
    await terminal.exit();
    // The session id is read from the resume command that the program prints on leaving.
    const [, id = ''] = /--resume ([0-9a-f-]{36})/.exec(terminal.output().toString()) ?? [];
    server.addSteps({ text: 'Here we are again.' });
    const resumed = await start({}, '--resume', id);
    await resumed.type('hello\n');
    await resumed.waitForText('Here we are again.');
    const again = server.requests.at(-1)!.bodyText;
    expect(again.match(/change the files now/g)).toHaveLength(1);
    expect(again).toContain('Created ');
    await resumed.type('/rewind\n');
    await resumed.waitForText('#3 change the files now');
    // The prompts so far are read, plan, change, thank you and hello, so two steps up from the
    // fifth reach the third. The pauses keep the keys from arriving together.
    resumed.press('up');
    await wait(100);
    resumed.press('up');
    await wait(100);
    await resumed.type('\r');
    await resumed.waitForText('Restore code and conversation');
    await resumed.type('\r');
    await resumed.waitForText('Restored files: 3');
    // The three restored files include new/c.txt, which was not there before the prompt. It has to
    // be gone again for the status to be empty.
    expect(home.git('status', '--porcelain')).toBe('');
  });

  test('what was not asked for leaves no trace, however the session ends', async () => {
    const first = await reachSuggestion('auto-edit', ...WORK, guess(''), {
      text: 'It is Tuesday.',
    });
    await server.waitUntil(() => server.requests[8]?.answeredAt);
    expect(overlays()).toHaveLength(1);
    await first.type('what day is it?\n');
    await first.waitForText('It is Tuesday.');
    expect(server.requests.at(-1)?.bodyText).not.toContain('change the files now');
    await expect.poll(overlays).toEqual([]);

    server.addSteps(guess('change the files now'), ...WORK, guess(''));
    await first.waitForText('change the files now');
    // Nine requests went before and the question about the day was number 9 by index. The new
    // guess is therefore 10, the work 11 to 14, and the guess after it 15.
    await server.waitUntil(() => server.requests[15]?.answeredAt);
    expect(overlays()).toHaveLength(1);
    // SIGKILL leaves the process no chance to clean up, so the overlay stays behind and the next
    // start has to remove it.
    first.kill('SIGKILL');
    await first.exit();
    expect(home.git('status', '--porcelain')).toBe('');
    await start(WORKS_AHEAD);
    await expect.poll(overlays).toEqual([]);
  });

  test('looking around ahead of the user writes nothing, not even what git would like to note', async () => {
    const status = { toolCalls: [call('run_shell_command', { command: 'git status' })] };
    const index = join(home.project, '.git', 'index');
    const before = new Date(2020, 1, 1);
    // The hold keeps the model's answer back, so `git status` cannot run until the file's time and
    // the index's time have been set up.
    await reachSuggestion('yolo', { ...status, hold: 'look' }, { text: 'It is clean.' }, guess(''));
    // For git the file looks changed, until it has read it.
    utimesSync(join(home.project, 'a.txt'), before, before);
    // Git normally writes refreshed file times back to the index during a status. The time is
    // taken after a.txt was backdated and before the command runs, so such a write would show.
    const { mtimeMs } = statSync(index);
    server.release('look');
    await server.waitUntil(() => server.requests[5]?.answeredAt);
    expect(server.requests[5]?.lastMessage).toContain('working tree clean');
    expect(statSync(index).mtimeMs).toBe(mtimeMs);
  });

  test('what the rules keep from the model is not read ahead either', async () => {
    home.write('.env', 'KEPT-SECRET');
    // The rule goes into the project's settings, as start writes the file in tarnHome itself.
    home.write('.tarn/settings.json', { permissions: { deny: ['Read(.env)'] } });
    await reachSuggestion('yolo', { toolCalls: [call('read_file', { file_path: '.env' })] });
    await server.waitUntil(() => server.requests[4]?.answeredAt);
    // Request 4 asks for the denied file. The wait leaves time for a sixth request, which would
    // show that the work had gone on after the refusal.
    await wait(500);
    expect(server.requests).toHaveLength(5);
    expect(server.requests.map(({ bodyText }) => bodyText).join()).not.toContain('KEPT-SECRET');
  });
});

/**
 * Lets the tests of a describe block use one program opened with the given mode. The settings are
 * written in beforeAll, and beforeEach points the shared terminal at the program so that suggest
 * and takeAndSend work on it.
 */
function shareWorkingAhead(mode: string): void {
  const tarn = shareTarn(['--approval-mode', mode]);
  beforeAll(() => home.write(join(home.tarnHome, 'settings.json'), { ui: WORKS_AHEAD }));
  beforeEach(() => {
    terminal = tarn();
  });
}

describe('where edits are accepted', () => {
  shareWorkingAhead('auto-edit');

  test('what was changed before the work had to stop is known to the model', async () => {
    // This step is queued twice. The first answer, request 6, stops the work ahead because the
    // command needs approval; after the prompt is sent the model is asked again, and request 7
    // gets the second.
    const make = { toolCalls: [call('run_shell_command', { command: 'echo two >> a.txt' })] };
    const { press, waitForText } = await suggest(
      {
        toolCalls: [
          call('run_shell_command', { command: 'git status --short' }),
          // Longer than what the model gets of it.
          call('run_shell_command', { command: 'seq 1 60000' }),
          call('grep_search', { pattern: 'one' }),
          call('list_directory', { path: '.' }),
          call('read_file', { file_path: 'missing.txt' }),
        ],
      },
      { toolCalls: [edit('a.txt', 'one', 'first')] },
      make,
      make,
      { text: 'Both lines are there.' },
      guess(''),
    );
    await server.waitUntil(() => server.requests[6]?.answeredAt);
    await takeAndSend();
    await waitForText('Run this command?');
    // The edit made ahead is in the project already, while the command still waits for the user's
    // consent.
    expect(home.read('a.txt')).toBe('first\n');
    expect(server.requests[7]?.lastMessage).toContain('Changed ');
    await letKeyboardRest();
    press('enter');
    await waitForText('Both lines are there.');
    expect(home.read('a.txt')).toBe('first\ntwo\n');
  });

  test('a prompt that is sent too early waits for the work, or takes it back', async () => {
    // The first change is queued under two holds: one for the attempt that is cancelled, one for
    // the attempt after it. Cancelling closes request 4, so 'first' needs no release.
    const [change, ...rest] = WORK;
    const { press, waitForText } = await suggest(
      { ...change, hold: 'first' },
      { ...change, hold: 'second' },
      ...rest,
      guess(''),
    );
    await server.waitForRequest(5);
    await takeAndSend();
    await waitForText('> change the files now');
    await waitForText('Working');
    press('escape');
    await server.waitUntil(() => server.requests[4]?.closedEarlyAt);
    await expect.poll(overlays).toEqual([]);
    expect(home.git('status', '--porcelain')).toBe('');
    // It is in the input again.
    await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Working')));
    await wait(KEY_PAUSE_MS);
    // Return alone is enough here, since cancelling has put the text back into the input and there
    // is no suggestion to take.
    press('enter');
    await server.waitForRequest(6);
    server.release('second');
    await waitForText('All three are changed.');
    expect(home.read('a.txt')).toBe('1st\n');
    expect(server.requests[5]?.bodyText.match(/change the files now/g)).toHaveLength(1);
  });

  test('a file that the user changes in the meantime stays as it is', async () => {
    const { waitForText } = await suggest(...WORK, guess(''), {
      text: 'I will look at it again.',
    });
    await server.waitUntil(() => server.requests[8]?.answeredAt);
    // Only b.txt conflicts, yet a.txt must stay at one too: the work is taken over as a whole or
    // dropped as a whole, and the prompt then goes to the model afresh.
    home.write('b.txt', 'mine\n');
    await takeAndSend();
    await waitForText('I will look at it again.');
    expect(home.read('a.txt') + home.read('b.txt')).toBe('one\nmine\n');
    expect(server.requests.at(-1)?.lastMessage).toContain('change the files now');
  });
});

describe('where the user is asked', () => {
  shareWorkingAhead('default');

  test('where the user would be asked, the work rests until he is there', async () => {
    const read = { toolCalls: [call('read_file', { file_path: 'a.txt', offset: 0 })] };
    const change = { toolCalls: [edit('a.txt', 'one', 'first')] };
    const { press, waitForText } = await suggest(
      read,
      change,
      change,
      { text: 'It is changed.' },
      guess(''),
    );
    // Request 4 is the read, which may run ahead. Request 5 asks for the edit, where the work
    // stops until the prompt is sent; request 6 then gets the same edit again, this time with the
    // user there to confirm it.
    await server.waitUntil(() => server.requests[5]?.answeredAt);
    await takeAndSend();
    await waitForText('a.txt?');
    expect(home.read('a.txt')).toBe('one\n');
    await letKeyboardRest();
    press('enter');
    await waitForText('It is changed.');
    expect(home.read('a.txt')).toBe('first\n');
    // The read was there already, and was not asked for again.
    expect(server.requests).toHaveLength(8);
    expect(server.requests[6]?.lastMessage).toBe('one\n');
  });

  // All three results go stale once a.txt says mine. The diff was empty after the commit and the
  // search had no match, so a result that found nothing has to be checked again as well.
  test.each([
    call('read_file', { file_path: 'a.txt', offset: 0 }),
    call('run_shell_command', { command: 'git diff' }),
    call('grep_search', { pattern: 'mine' }),
  ])('what the user has changed in the meantime is looked at anew: $name', async look => {
    const { waitForText } = await suggest(
      { toolCalls: [look] },
      { text: 'It says one.' },
      guess(''),
      { text: 'It says mine.' },
    );
    await server.waitUntil(() => server.requests[6]?.answeredAt);
    home.write('a.txt', 'mine\n');
    await takeAndSend();
    await waitForText('It says mine.');
    // The reply prepared ahead rests on the old content, so it must not have appeared at any point
    // in the output.
    expect(terminal.output().toString()).not.toContain('It says one.');
  });
});
