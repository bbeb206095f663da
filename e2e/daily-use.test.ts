/** What somebody who works with it all day would mind. */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { startTarn } from '@tarn-code/testkit/terminal/startTarn';
import type { TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { home, letKeyboardRest, server as model, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

let terminal: TerminalDriver;

useModelAndHome();

beforeEach(async () => {
  terminal = startTarn([], { home, env: model.env, columns: 80, rows: 24 });
  await terminal.waitForText('Type a prompt');
});

afterEach(() => terminal.close());

const getScreen = () => terminal.screen().lines.join('\n');
/**
 * Waits until no line shows "Working" any more, that is, until a running command or turn has
 * ended. Keys typed earlier could still go to the command.
 */
const waitForRest = () =>
  terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('Working')));
/** Also what has scrolled away. */
const getAll = () => stripVTControlCharacters(terminal.output().toString());

test.each([0, 280])('a command of the user has his keys from its start (%i ms)', async pause => {
  // The script turns the echo off and prints only the length of what it read. `s3cret-word` has 11
  // characters, so "got 11" proves that not even the first key was lost.
  const script = 'printf "Password: "; stty -echo; read word; stty echo; echo; echo "got ${#word}"';
  home.write('ask.sh', script);
  await terminal.type('!sh ask.sh\n');
  await terminal.waitForText('Password:');
  // It gets the keys while he types.
  await sleep(pause);
  await terminal.type('s3cret-word\r');
  await terminal.waitForText('got 11');
  await waitForRest();
  // Then the prompt is for the model again.
  model.addSteps({ text: 'Sure.' });
  await terminal.type('make it faster, yes please\n');
  await terminal.waitForText('Sure.');
  // The word may appear neither in anything the terminal was sent nor in a request, although the
  // command itself was run in the conversation.
  expect(getAll()).not.toContain('s3cret-word');
  for (const { bodyText } of model.requests) expect(bodyText).not.toContain('s3cret-word');
});

test('the output of his command is there as a whole; of others a key shows the rest', async () => {
  await terminal.type('!seq 1 100\n');
  // Counts the different numbers that stand alone on a line, with frames or blanks around them
  // allowed. The set is needed because a redraw writes the same line again.
  const countNumbers = () =>
    new Set([...getAll().matchAll(/^\W+(\d+)\W*$/gm)].map(([, number]) => number)).size;
  await expect.poll(countNumbers).toBe(100);
  model.addSteps(call('run_shell_command', { command: 'seq 201 300' }), { text: 'Counted.' });
  await terminal.type('count\n');
  await terminal.waitForText('Counted.');
  // Output of a command of the model is shortened on the screen, and this text says so.
  expect(getAll()).toContain('lines above');
  // This is Ctrl+O, which opens the full output; the number 201, from its beginning, becomes
  // visible only then. The `\x1b` below is Escape and closes it again.
  await terminal.type('\x0f');
  await terminal.waitForText('201');
  expect(getScreen()).toContain('Bash seq 201 300');
  await terminal.type('\x1b');
  await terminal.waitForText('Type a prompt');
});

test('a command of the model that asks something names the key for an answer', async () => {
  home.write('ask.sh', 'printf "Overwrite it? "; read word; echo "got $word"');
  model.addSteps(call('run_shell_command', { command: 'sh ask.sh' }), { text: 'Answered.' });
  await terminal.type('run it\n');
  await terminal.waitForText('No, and say');
  await letKeyboardRest();
  // Return takes the option that is selected, which here lets the command run.
  await terminal.type('\r');
  await terminal.waitForText('Ctrl+F to answer the command');
  // Until this key is pressed the keyboard belongs to the prompt, so "never" would be typed there
  // instead of answering the command.
  terminal.press('ctrl+f');
  await terminal.waitForText('Your keys go to the running command');
  await terminal.type('never\r');
  await terminal.waitForText('Answered.');
  expect(getScreen()).toContain('got never');
});

test('a dialog that is closed leaves everything as it was', async () => {
  await terminal.type('!seq 1 30\n');
  // The two blanks belong to the indented output. The typed command `!seq 1 30` has only one
  // before the number and can't match too early.
  await terminal.waitForText('  30');
  await waitForRest();
  const getNumbers = () => getScreen().match(/^ {2}\d+$/gm) ?? [];
  const before = getNumbers();
  for (const command of ['/help', '/model', '/settings']) {
    await terminal.type(`${command}\n`);
    await terminal.waitForText('╰─');
    // The dialog must really cover some of the numbers, or the comparison after closing would
    // prove nothing.
    expect(getNumbers().length).toBeLessThan(before.length);
    await terminal.type('\x1b');
    await terminal.waitForText('Type a prompt');
    expect(getNumbers()).toEqual(before);
  }
  await terminal.type('/quit\n');
  const { modesLeft } = await terminal.exit();
  expect(modesLeft).toEqual([]);
});

test('reads and searches are one quiet line, a refused change another', async () => {
  home.write('a.txt', 'one\n');
  home.write('b.txt', 'two\n');
  model.addSteps(
    call('read_file', { file_path: 'a.txt' }),
    call('read_file', { file_path: 'b.txt' }),
    call('grep_search', { pattern: 'one' }),
    call('edit', { file_path: 'a.txt', old_string: 'one', new_string: 'three' }),
    { text: 'As you like.' },
  );
  await terminal.type('change it\n');
  await terminal.waitForText('No, and say what to do instead');
  await letKeyboardRest();
  // Escape refuses the change. The two reads and the search needed no approval, so this is the
  // first question of the turn.
  await terminal.type('\x1b');
  await terminal.waitForText('refused');
  const lines = terminal.screen().lines.map(line => line.trimEnd());
  // The prompt is found by its exact text, for which the trailing blanks were cut. The line before
  // it must be empty, and the one right after it must hold both reads and the search together.
  const prompt = lines.indexOf('> change it');
  expect(lines[prompt - 1]).toBe('');
  expect(lines[prompt + 1]).toMatch(/^✓ Read a\.txt, b\.txt, Search/);
  expect(getScreen()).not.toContain('three');
});

test('an error stays where it happened', async () => {
  model.addSteps({ status: 400, error: { message: 'Bad thing' } });
  home.write('docs/x', '');
  await terminal.type('go\n');
  await terminal.waitForText('Bad thing');
  await terminal.type('/cd docs\n');
  // Once it has left the input, the failed turn has ended.
  await terminal.waitForText(/> \/cd docs.*Type a prompt/s);
  const screen = getScreen();
  // The error must stay above what was typed after it, and not move to the bottom with the next
  // redraw.
  expect(screen.indexOf('Bad thing')).toBeLessThan(screen.indexOf('> /cd docs'));
  // And can still be tried again.
  model.addSteps({ text: 'Better.' });
  // This is Ctrl+Y. It repeats the failed prompt without typing it again, even though `/cd` has
  // come in between.
  await terminal.type('\x19');
  await terminal.waitForText('Better.');
});

test('a backslash before Return goes on in the next line', async () => {
  model.addSteps({ text: 'Two lines.' });
  // The first text is `one\`. Return after it breaks the line and drops the backslash, and Return
  // after `two` sends both lines as one prompt.
  for (const text of ['one\\', 'two']) {
    await terminal.type(text);
    await terminal.waitForText(text);
    terminal.press('enter');
    // With the next letter in the same piece it would be a paste.
    await sleep(100);
  }
  await terminal.waitForText('Two lines.');
  expect(model.requests[0]?.lastMessage).toContain('one\ntwo');
});

test('commands in an older form are spoken of behind the first answer, not before', async () => {
  // The program from the hook was started before the old command file existed, so it is replaced
  // by one that finds the file at its start.
  await terminal.close();
  home.write(join(home.home, '.tarn/commands/old.toml'), 'description = "x"\nprompt = "Say x"\n');
  terminal = startTarn([], { home, env: model.env, columns: 80, rows: 24 });
  await terminal.waitForText('Type a prompt');
  model.addSteps({ text: 'Good day.' });
  await terminal.type('hello\n');
  await terminal.waitForText('older form');
  // A text that is missing gives -1, which would pass the comparison below. This check rules that
  // out.
  expect(getAll().indexOf('Good day.')).toBeGreaterThan(0);
  expect(getAll().indexOf('Good day.')).toBeLessThan(getAll().indexOf('older form'));
});

test('a resumed session looks as it did, and a one-off run does not stand before it', async () => {
  home.write('a.ts', 'let a = "one";\n');
  model.addSteps(
    call('read_file', { file_path: 'a.ts' }),
    call('edit', { file_path: 'a.ts', old_string: 'one', new_string: 'two' }),
    { text: 'Changed.' },
  );
  await terminal.type('change it\n');
  await terminal.waitForText('No, and say');
  await letKeyboardRest();
  await terminal.type('\r');
  await terminal.waitForText('Changed.');
  await terminal.type('/quit\n');
  // The session has to be over before the one-off runs start, so that these are the more recent
  // ones when `--resume` lists what there is.
  await terminal.exit();

  home.write('.tarn/commands/ask.md', 'Answer: {{args}}\n');
  // One run asks directly and the other through a command file, as both kinds must stay out of the
  // list.
  for (const prompt of ['asked by a script', '/ask asked by a script']) {
    model.addSteps({ text: 'Nothing.' });
    const script = startTarn(['-p', prompt], { home, env: model.env });
    await script.exit();
    await script.close();
  }
  terminal = startTarn(['--resume'], { home, env: model.env, columns: 80, rows: 24 });
  // The arrow marks the selected entry, so Return below opens the session with the change.
  await terminal.waitForText('❯ change it');
  expect(getScreen()).not.toContain('asked by a script');
  await terminal.type('\r');
  // The word "let" has a colour of its own.
  await terminal.waitUntil(({ lines, cells }) => {
    const row = lines.findIndex(line => line.includes('+ let a = "two"'));
    // `let` begins at `column` and the name `a` four cells later. Different colours there show
    // that the restored change is highlighted like code. While the row is missing, `row` is -1 and
    // the wait goes on.
    const column = lines[row]?.indexOf('let') ?? 0;
    return row >= 0 && cells[row]?.[column]?.foreground !== cells[row]?.[column + 4]?.foreground;
  });
});

test('the tip below the header follows the language', async () => {
  // The tip may differ from start to start, so it is found by the words it can begin with. Without
  // a match the fallback text isn't on the screen, and the next line fails.
  const tip = getScreen().match(/^(?:Write|Shift|Begin|You|Ctrl|tarn|Type) .*$/m)?.[0] ?? 'no tip';
  expect(getScreen()).toContain(tip);
  await terminal.type('/language ui de\n');
  await terminal.waitForText('Deutsch');
  await terminal.waitUntil(({ lines }) => !lines.includes(tip));
  // And so do the commands. Behind a whole name, only the words that may follow are shown.
  await terminal.type('/abou');
  await terminal.waitForText('Version, Modell und Plattform');
});
