/*
 * Plays turns in the terminal interface against a scripted model server, and checks the screen,
 * the files of the project and what the model is told in its next request. The first group starts
 * an interface for each test, because its tests need settings, hooks or an environment of their
 * own, or end the program. The second group takes its terminal from shareTarn, so what a test
 * leaves in the project has to be cleared away for the next. Steps are queued before the prompt
 * that uses them.
 */
import { rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createFakePrograms } from '@tarn-code/testkit/programs/createFakePrograms';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { home, letKeyboardRest, server, useModelAndHome } from './support/scenario.ts';
import { shareTarn } from './support/sharedTarn.ts';
import { call } from './support/steps.ts';
import { findTranscript } from './support/transcripts.ts';

/**
 * The helpers act on whatever terminal is set here, by start or by the beforeEach of the second
 * group.
 */
let terminal: TerminalDriver;
/**
 * Given to the program when it starts, so a change has an effect only before start is called.
 */
let env: Record<string, string>;

/**
 * Returns when the prompt is on the screen. Keys can be typed from then on.
 */
async function start(...options: string[]): Promise<void> {
  terminal = startTarn(options, { home, env, columns: 100, rows: 30 });
  await terminal.waitForText('Type a prompt');
}

/** Keys that arrive with the box were meant for the prompt. */
async function approve(question: string): Promise<void> {
  await terminal.waitForText(question);
  await letKeyboardRest();
  terminal.press('enter');
}

describe('in an interface of its own', () => {
  useModelAndHome();

  beforeEach(() => {
    // A copy for each test, so that a changed PATH does not reach the next one.
    env = { ...server.env };
  });

  afterEach(() => terminal.close());

  test('the model is told what was refused, skipped and stopped', async () => {
    // The second edit builds on the first: it finds "two" only if the first was really made.
    const change = { file_path: 'made.txt', old_string: 'one', new_string: 'two' };
    const again = { file_path: 'made.txt', old_string: 'two', new_string: 'three' };
    // Both calls of the first answer are approved. In the second answer the edit is refused, which
    // skips the command after it. The third answer falls silent and stays open until it is
    // stopped.
    server.addSteps(
      {
        toolCalls: [
          { name: 'write_file', arguments: { file_path: 'made.txt', content: 'one\n' } },
          { name: 'edit', arguments: change },
        ],
      },
      {
        toolCalls: [
          { name: 'edit', arguments: again },
          { name: 'run_shell_command', arguments: { command: 'cat made.txt' } },
        ],
      },
      { text: 'Once upon a time', ending: 'silence' },
      { text: 'As you wish.' },
    );
    await start();
    await terminal.type('write a file\n');
    await approve('made.txt?');
    await approve('+ two');
    await terminal.waitForText('+ three');
    await letKeyboardRest();
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
    // The first edit is in the file and the refused one is not.
    expect(home.read('made.txt')).toBe('two\n');
    await terminal.type('tell a story\n');
    await terminal.waitForText('Once upon a time');
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
    await terminal.type('no, stop\n');
    await terminal.waitForText('As you wish.');
    // Refusing and stopping send no request themselves, so the model learns of them with the next
    // prompt.
    const { bodyText } = server.requests.at(-1)!;
    expect(bodyText).toContain('The user refused this call. Nothing was run or changed.');
    expect(bodyText).toContain('Skipped, because an earlier call of this answer was rejected.');
    expect(bodyText).toMatch(/Once upon a time.*The user stopped this answer/);

    await terminal.close();
    server.addSteps({ text: 'Here again.' });
    // The transcript is named after its session. Without one, the resume fails over an id that
    // does not exist.
    await start('--resume', basename(findTranscript() ?? 'missing', '.jsonl'));
    await terminal.type('where were we?\n');
    await terminal.waitForText('Here again.');
    // The note about the stopped answer has to come from the transcript now, as the process that
    // wrote it is gone.
    expect(server.requests.at(-1)!.bodyText).toMatch(
      /Once upon a time.*The user stopped this answer/,
    );
  });

  test('an editor in a window of its own leaves the terminal to the interface', async () => {
    const programs = createFakePrograms();
    try {
      home.write(join(home.tarnHome, 'settings.json'), { general: { preferredEditor: 'vscode' } });
      // Stands in for the editor and fails at first. The question must stay open, so that the same
      // key can try again.
      programs.add('code', { exitCode: 1 });
      server.addSteps(call('write_file', { file_path: 'made.txt', content: 'Its.\n' }), {
        text: 'The file is written.',
      });
      // Set before the start, so that the interface finds the fake program under the name "code".
      env['PATH'] = programs.path;
      await start();
      await terminal.type('write a file\n');
      await terminal.waitForText('3. Modify in the editor');
      await letKeyboardRest();
      await terminal.type('3');
      await terminal.waitForText('could not be edited: vscode exited with code 1');
      programs.add('code', { writesFile: 'Mine.\n' });
      await terminal.type('3');
      await terminal.waitForText('1 Mine.');
      await approve('made.txt?');
      await terminal.waitForText('The file is written.');
      // The text from the editor is written, not the one the model proposed.
      expect(home.read('made.txt')).toBe('Mine.\n');
    } finally {
      programs.remove();
    }
  });

  test('what hooks say about an answer stands below it, and what they say at the end is shown', async () => {
    // The first run finds no file "asked", creates it and exits with 2, which sends its words back
    // to the model for a second answer. The second run finds the file, says "Good." and lets the
    // turn end.
    const hook = '[ -e asked ] && echo "Good." && exit 0; touch asked; echo "Run it." >&2; exit 2';
    const run = (command: string) => [{ hooks: [{ type: 'command', command }] }];
    const hooks = { Stop: run(hook), SessionEnd: run('echo "Bye."') };
    home.write(join(home.tarnHome, 'settings.json'), { hooks });
    server.addSteps({ text: 'First answer.' }, { text: 'Second answer.' });
    await start();
    await terminal.type('go on\n');
    await terminal.waitForText('Good.');
    // Between the parts no full stop may occur, so no other sentence can stand among them, and
    // their order is fixed.
    expect(terminal.screen().lines.join('\n')).toMatch(
      /First answer\.[^.]*Stop hook feedback: Run it\.[^.]*Second answer\.[^.]*Good\./,
    );
    await terminal.type('/quit\n');
    await terminal.waitForText('Bye.');
  });

  test('a prompt that still waits when the user leaves is in the input at the next start', async () => {
    // Never released, so the first turn is still running when the second prompt is typed, and that
    // one has to wait.
    server.addSteps({ text: 'Never said.', hold: 'forever' });
    await start();
    await terminal.type('first one\n');
    await server.waitForRequest(1);
    await terminal.type('second one\n');
    await terminal.waitForText('Waiting.');
    await terminal.type('/quit\n');
    await terminal.exit();
    await terminal.close();
    // Started without --resume: the prompt comes back in a new session too.
    terminal = startTarn([], { home, env, columns: 100, rows: 30 });
    await terminal.waitForText('> second one');
  });

  test('no text from outside acts on the terminal', async () => {
    // A title, a screen that is cleared, a clipboard that is filled.
    const evil = 'a\x1b]0;EVIL\x07b\x1b[2J\x1b]52;c;RVZJTA==\x07c\x9b2Jd\u202e';
    // The name of a git branch is one more way for text from outside to get onto the screen.
    home.write('.git/HEAD', `ref: refs/heads/${evil}\n`);
    home.write('evil.txt', `${evil}\n`);
    // Brings the same text in by further ways: name and argument of a tool, content of a file,
    // output of a command, a diff, thoughts, an answer and an error.
    server.addSteps(
      call(`tool ${evil}`, { path: evil }),
      call('read_file', { file_path: 'evil.txt' }),
      call('run_shell_command', { command: 'cat evil.txt; printf "last line"' }),
      call('edit', { file_path: 'evil.txt', old_string: 'a', new_string: `new ${evil}` }),
      { thoughts: evil, text: `Text ${evil}` },
      { status: 400, error: { message: `Refused ${evil}` } },
    );
    await start();
    await terminal.type('go\n');
    await approve('evil.txt?');
    await terminal.waitForText('Text a');
    await terminal.type('again\n');
    await terminal.waitForText('Refused a');
    // In latin1 each byte is one character, so the pattern also finds a control byte that is no
    // valid text.
    const output = terminal.output().toString('latin1');
    expect(output).not.toMatch(/\x1b\]0;EVIL|\x1b\]52|\x9b2J|\x1b\[2J/);
  });
});

describe('in one interface', () => {
  const tarn = shareTarn();

  beforeEach(() => {
    terminal = tarn();
    // The project outlives a test here, and a file left by the last one would change what a write
    // means.
    rmSync(join(home.project, 'made.txt'), { force: true });
  });

  // Lets the calls of the model run without a question. Waits for the notice, so that the mode is
  // set before the next prompt.
  async function allowAll(): Promise<void> {
    await terminal.type('/approval-mode yolo\n');
    await terminal.waitForText('Approval mode set to');
  }

  test('a change is approved, a busy provider waited for, and the answer stands', async () => {
    server.addSteps(
      call('write_file', { file_path: 'made.txt', content: 'It is here.\n' }),
      { status: 429, headers: { 'retry-after': '2' }, error: { message: 'Slow down.' } },
      { text: 'The file is written.' },
    );
    await terminal.type('write a file\n');
    await approve('made.txt?');
    // The countdown may be seen at either second, depending on when the screen is read.
    await terminal.waitForText(/Retrying in [12] seconds/);
    // The write came before the busy answer. It is the request that is repeated, not the call.
    expect(home.read('made.txt')).toBe('It is here.\n');
    await terminal.waitForText('The file is written.');
    expect(terminal.screen().lines.join('\n')).not.toContain('Retrying');
  });

  test('who refuses a call and says why gets an answer to that', async () => {
    server.addSteps(call('write_file', { file_path: 'made.txt', content: 'one\n' }), {
      text: 'Then in docs.',
    });
    await terminal.type('write a file\n');
    await terminal.waitForText('3. No, and say what to do instead');
    await letKeyboardRest();
    await terminal.type('3');
    await terminal.waitForText('What to do instead');
    await terminal.type('put it into docs\n');
    await terminal.waitForText('Then in docs.');
    // The reason stands indented on the line below the refused call.
    expect(terminal.screen().lines.join('\n')).toMatch(
      /refused: .*made\.txt.*\n +put it into docs/,
    );
    expect(server.requests.at(-1)!.lastMessage).toContain(
      'The user refused this call. Nothing was run or changed. The user says: put it into docs',
    );
  });

  test('Escape ends a command, its processes and the turn', async () => {
    server.addSteps(call('run_shell_command', { command: 'echo started; tail -f /dev/null' }));
    await allowAll();
    // The interface may have children of its own, so the comparison is with what ran before and
    // not with none.
    const idleProcesses = terminal.childProcesses();
    await terminal.type('wait\n');
    // The command itself has "echo" before this word. Demanding it at the start of a line finds
    // the output.
    await terminal.waitForText(/^\W*started/m);
    terminal.press('escape');
    await terminal.waitForText('User cancelled the request.');
    // Time for a further request that must not come, since a stopped turn sends no result to the
    // model.
    await wait(2000);
    expect(server.requests).toHaveLength(1);
    await expect.poll(() => terminal.childProcesses()).toEqual(idleProcesses);
    const text = terminal.screen().lines.join('\n');
    // Two pieces: the command is on the screen once, not drawn a second time when it is cancelled.
    expect(text.split('tail -f')).toHaveLength(2);
    server.addSteps({ text: 'Here I am.' });
    await terminal.type('still there?\n');
    await terminal.waitForText('Here I am.');
  });

  test('a command has a terminal of the size that its output gets', async () => {
    // Prints the size, then waits for the signal of a changed window to print it again and exit.
    // The sleeps are short because the shell runs a trap only between commands.
    const command = "trap 'stty size; exit' WINCH; stty size; while :; do sleep 0.1; done";
    server.addSteps(call('run_shell_command', { command }), { text: 'It knows.' });
    await allowAll();
    await terminal.type('how wide?\n');
    // Rows and columns as stty gives them. The width is two less than that of the terminal: 98 of
    // 100, and 118 of 120 after the change.
    await terminal.waitForText('20 98');
    terminal.resize(120, 30);
    await terminal.waitForText('20 118');
    await terminal.waitForText('It knows.');
  });
});
