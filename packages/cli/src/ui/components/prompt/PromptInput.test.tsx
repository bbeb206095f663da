/*
 * Drives a mounted PromptInput with raw terminal input and checks the drawn frame and the
 * arguments of submit. Each test has a temporary home, which show uses for the config and the
 * settings, while the other callbacks do nothing unless a test replaces them. Awaiting view.see
 * between keys is part of the scenario: it lets a list or a mode be drawn first. Where keys follow
 * each other without it, the test is about input that outruns the drawing.
 */
import { join } from 'node:path';
import { Config } from '@tarn-code/core/config/config';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { createRef } from 'react';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { loadPromptStash, savePromptStash } from '../../prompt/promptStash.ts';
import { showView, type TestView } from '../../testView.tsx';
import { type PromptHandle, PromptInput, type PromptInputProps } from './PromptInput.tsx';

let home: TestHome;
/**
 * Shared by the tests and reset before each one, so counts of calls start at zero.
 */
const submit = vi.fn<PromptInputProps['submit']>();

beforeEach(() => {
  home = createTestHome();
  // Both variables are set before anything is mounted, because show loads the settings while it
  // builds the element.
  vi.stubEnv('TARN_HOME', home.tarnHome);
  vi.stubEnv('HOME', home.home);
  submit.mockReset();
  // After the view is taken down, which keeps the draft in the home.
  onTestFinished(() => {
    vi.unstubAllEnvs();
    home.remove();
  });
});

/**
 * Both names begin with "hel", so "/hel" lists two rows, while "/hell" fits the beginning of one
 * only.
 */
const COMMANDS: readonly SlashCommand[] = ['help', 'hello'].map(name => ({
  name,
  description: `What ${name} does`,
  kind: 'built-in',
  action: async () => undefined,
}));

/**
 * The given props are spread last and so replace any default, even the config. The box and the
 * view are both 60 cells wide.
 */
function show(props: Partial<PromptInputProps> = {}): TestView {
  const config = new Config({ sessionId: 's', targetDir: home.project });
  config.factories = {};
  return showView(
    <PromptInput
      config={config}
      settings={loadSettings(home.project)}
      slashCommands={COMMANDS}
      approvalMode="default"
      width={60}
      isFocused
      queuedSubmissions={[]}
      terminal={{ leave: () => {}, enter: () => {} }}
      submit={submit}
      cancel={() => false}
      takeQueueForEditing={() => ''}
      releaseQueue={() => {}}
      changeApprovalMode={() => {}}
      openRewind={() => {}}
      leaveDownwards={() => {}}
      showError={() => {}}
      {...props}
    />,
    60,
  );
}

/**
 * The texts alone, in the order in which they were sent.
 */
const submitted = () => submit.mock.calls.map(([prompt]) => prompt);

test('what is typed quickly is understood as if it were typed slowly', async () => {
  const view = show();
  await view.see('Type a prompt');
  // A whole line in one piece would be a paste.
  for (const key of 'hello there\r!ls -l\r') view.type(key);
  await vi.waitFor(() => expect(submit).toHaveBeenCalledTimes(2));
  // The "!" at the start of the second line switches to shell mode and isn't part of the text, so
  // "ls -l" arrives with the flag set.
  expect(submit.mock.calls.map(([prompt, options]) => [prompt, options.shellModeActive])).toEqual([
    ['hello there', false],
    ['ls -l', true],
  ]);
  // One command, and the next line is for the model again.
  await view.see('Type a prompt');
});

test('a command is completed, and then Return sends it', async () => {
  const view = show();
  view.type('/hel');
  await view.see('❯ help');
  // Down arrow, from the first row to the second.
  view.type('\x1b[B');
  await view.see('❯ hello');
  view.type('\t');
  await view.see('/hello');
  view.type('\r');
  // Tab has written a blank behind the name, and it is sent too. "/help", typed in full below,
  // goes out without one.
  await vi.waitFor(() => expect(submitted()).toEqual(['/hello ']));
  view.type('/help');
  await view.see('❯ help');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toHaveLength(2));
  expect(submitted()[1]).toBe('/help');
});

test('a file is completed with its blank escaped', async () => {
  home.write('docs/my notes.md', '');
  const view = show();
  view.type('sum up @notes');
  await view.see('docs/my notes.md');
  view.type('\t');
  // The backslash keeps the path one mention. Completion also adds a blank behind it, so "please"
  // can follow at once.
  await view.see('@docs/my\\ notes.md');
  view.type('please\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['sum up @docs/my\\ notes.md please']));
});

test('Tab may be quicker than the list', async () => {
  home.write('apple.ts', '');
  home.write('a.ts', '');
  const view = show();
  view.type('see @a');
  await view.see('❯ a.ts');
  for (const key of 'pp\tand more') view.type(key);
  await view.see('see @apple.ts and more');
  view.type('\x15');
  // Ctrl+U has emptied the line. Two Backspaces turn "/hello" into "/hel", so Tab must take help,
  // the first row for what is left.
  for (const key of '/hello\x7f\x7f\t') view.type(key);
  await view.see('/help ');
});

test('Return takes the row to which a key has just moved', async () => {
  home.write('test/cart.test.js', '');
  const view = show({ earlierPrompts: ['run it again', 'run it'] });
  view.type('see @test');
  await view.see('❯ test/');
  // Down and Return come without a frame between them, so the drawn mark is still on the folder
  // when Return is handled.
  for (const key of ['\x1b[B', '\r']) view.type(key);
  await view.see('see @test/cart.test.js');
  view.type('\x15');
  // Ctrl+R opens the search of earlier prompts, and "run" is what it looks for. The same race
  // follows in this other list.
  view.type('\x12run');
  await view.see('❯ run it again');
  for (const key of ['\x1b[B', '\r']) view.type(key);
  await view.see('> run it ');
  // The frame awaited above would also fit "run it again", so the other row has to be ruled out
  // separately.
  expect(view.getFrame()).not.toContain('again');
  expect(submit).not.toHaveBeenCalled();
});

test('a long paste is one placeholder, and is sent as it came', async () => {
  // 200 rows, each with a tab and a colour sequence, joined by CRLF. All of that must reach submit
  // unchanged, though the input shows only a placeholder.
  const pasted = Array.from({ length: 200 }, (_, row) => `${row}\t\x1b[31m`).join('\r\n');
  const view = show();
  view.type(`see \x1b[200~${pasted}\x1b[201~`);
  await view.see('see [Pasted text #1, 200 lines]');
  // One Backspace removes the whole placeholder; "see " stays and begins the text that is sent
  // below.
  view.type('\x7f');
  await vi.waitFor(() => expect(view.getFrame()).not.toContain('Pasted'));
  view.type(`\x1b[200~${pasted}\x1b[201~!\r`);
  await vi.waitFor(() => expect(submitted()).toEqual([`see ${pasted}!`]));
  // Its lines would stand between the user and the prompt before.
  view.type('\x1b[A');
  await view.see('see [Pasted text #1, 200 lines]!');
  // The recalled placeholder still stands for the full paste, so an addition behind it is sent
  // together with all 200 lines.
  view.type('?\r');
  await vi.waitFor(() => expect(submitted()[1]).toBe(`see ${pasted}!?`));
});

test('with vim keys the prompt keeps what only it knows', async () => {
  // This has to be written before show, which loads the settings once.
  home.write(`${home.tarnHome}/settings.json`, { general: { vimMode: true } });
  const view = show({ earlierPrompts: ['newest', 'older'] });
  view.type(`\x1b[200~${'row\n'.repeat(20)}\x1b[201~`);
  await view.see('[Pasted text #1, 20 lines]');
  // Backspace takes the placeholder away as one piece. Only then is the input empty, so that "!"
  // means shell mode; the next Backspace leaves that mode again.
  view.type('\x7f!');
  await view.see('Type a shell command');
  view.type('\x7f');
  await view.see('Type a prompt');
  view.type('\x12old');
  await view.see('❯ older');
  // The first Return only puts the found prompt into the input, the second sends it.
  view.type('\r');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['older']));
});

test('a picture that is dragged in from a folder with a blank is copied and mentioned', async () => {
  // The blank in this folder ends up in the path of the copy, so the mention that is sent needs
  // escaping as well.
  const runtime = `${home.home}/run time`;
  vi.stubEnv('TARN_RUNTIME_DIR', runtime);
  home.write('../my pictures/a.jpeg', 'picture');
  const view = show();
  view.type(`\x1b[200~${home.home.replace('/home', '')}/my\\ pictures/a.jpeg\x1b[201~`);
  await view.see('[a.jpeg]');
  view.type('what is this?\r');
  await vi.waitFor(() => expect(submit).toHaveBeenCalledTimes(1));
  // The mention of the copy comes first, then an empty line, then the text. The extension .jpeg
  // has become .jpg.
  const sent = /^@\S+(?:\\ \S+)*clipboard-\d+-0\.jpg\n\nwhat is this\?$/;
  expect(submitted()[0]).toMatch(sent);
  // Without waiting for the copy
  view.type('what is this?');
  view.type(`\x1b[200~${home.home.replace('/home', '')}/my\\ pictures/a.jpeg\x1b[201~\r`);
  // The text was typed before the picture and Return came right behind it, yet the same form is
  // expected: sending waits for the copy, and the mention still stands in front.
  await vi.waitFor(() => expect(submit).toHaveBeenCalledTimes(2));
  expect(submitted()[1]).toMatch(sent);
});

test('earlier prompts come back, and the one being written too', async () => {
  // The middle prompt has 50 lines, but a single Up must pass it: three of them lead from the
  // draft to "older".
  const view = show({ earlierPrompts: ['newest', 'long\n'.repeat(50), 'older'] });
  view.type('draft');
  await view.see('draft');
  view.type('\x1b[A\x1b[A\x1b[A');
  await view.see('older');
  // What was changed on the way is still there.
  view.type('!');
  view.type('\x1b[B\x1b[B\x1b[B');
  await view.see('draft');
  view.type('\x1b[A\x1b[A\x1b[A');
  await view.see('older!');
  // Ctrl+U empties the line, and Ctrl+R then searches for the "old" that already stands there. The
  // hit is the prompt as it was given, without the "!" added above.
  view.type('\x15old\x12');
  await view.see('❯ older');
  view.type('\r');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['older']));
});

test('a search that finds nothing gives the draft back, and none is ever sent', async () => {
  const view = show({ earlierPrompts: ['newest', 'older'] });
  view.type('draft');
  await view.see('> draft');
  view.type('\x12');
  // The draft becomes the text to search for, and the prefix changes from ">" to "?".
  await view.see('? draft');
  view.type('\x15nowhere');
  await view.see('? nowhere');
  view.type('\x1b');
  await view.see('> draft');
  // In one piece, before any row can be drawn.
  view.type('\x12\x15old\r');
  await view.see('> older');
  // The Return above came while the search was on, so it took the row and sent nothing.
  expect(submitted()).toEqual([]);
});

test('Return completes a command that was begun, and none that was only guessed', async () => {
  // Accepting a row of these commands sends it at once, without a second Return.
  const slashCommands = COMMANDS.map(command => ({ ...command, submitOnAccept: true }));
  const view = show({ slashCommands });
  view.type('/hlo');
  // "hlo" fits hello only loosely, so the row is drawn without the mark and Return sends what was
  // typed.
  await view.see('  hello');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['/hlo']));
  view.type('/hell');
  await view.see('❯ hello');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['/hlo', '/hello ']));
  // One letter is missing.
  view.type('/helo');
  await view.see('❯ hello');
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['/hlo', '/hello ', '/hello ']));
  view.type('/hlo');
  await view.see('  hello');
  // An arrow key marks the row that was only guessed; from then on it is the user's choice.
  view.type('\x1b[B');
  await view.see('❯ hello');
});

test("earlier commands don't stop the way through the others", async () => {
  const view = show({ earlierPrompts: ['/help', 'older'] });
  await view.see('Type a prompt');
  view.type('\x1b[A');
  await view.see('/help');
  // If the recalled "/help" opened the list of commands, this Up would move in that list and never
  // reach "older".
  view.type('\x1b[A');
  await view.see('older');
});

test('a draft of another session stays until somebody takes it up', async () => {
  const view = show();
  await view.see('Type a prompt');
  // Saved after the input was mounted, so this input never took it up. Sending its own text must
  // not remove it.
  savePromptStash(home.project, 'of another session');
  view.type('sent\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['sent']));
  expect(loadPromptStash(home.project)).toBe('of another session');
  // A newly mounted input restores the saved draft; once it is sent, nothing is left in the stash.
  const next = show();
  await next.see('of another session');
  next.type('\r');
  await vi.waitFor(() => expect(loadPromptStash(home.project)).toBeUndefined());
});

test('what is typed while the session moves to another folder is left in none', async () => {
  const config = new Config({ sessionId: 's', targetDir: home.project });
  config.factories = {};
  const view = show({ config });
  view.type('half');
  await view.see('> half');
  // PromptInput asks the config for the folder at each render, so the mounted input meets the new
  // one with the next key.
  config.targetDir = home.home;
  view.type(' of it');
  await view.see('> half of it');
  expect(loadPromptStash(home.project)).toBeUndefined();
});

test('a click puts the cursor where it falls', async () => {
  const view = show({ takesMouse: true });
  view.type('one 你好 two');
  await view.see('one 你好 two');
  // Behind the prefix, on the second half of the first wide character.
  view.type('\x1b[<0;8;2M');
  // Columns count from 1: two cells of prefix, four for "one ", then 7 and 8 for the first wide
  // character. Column 8 is its right half, so the cursor goes behind it. Row 2 is the first below
  // the upper line of the frame.
  view.type('X');
  await view.see('one 你X好 two');
});

test('a whole name is sent, and not completed once more', async () => {
  home.write('src/app.ts', '');
  const view = show();
  view.type('list @src/');
  await view.see('❯ src/');
  // The marked row equals what is already written, so accepting it would change nothing and Return
  // sends instead.
  view.type('\r');
  await vi.waitFor(() => expect(submitted()).toEqual(['list @src/']));
});

test('Up on an empty input takes back what waits, for the shell only what was meant for it', async () => {
  const waiting = { key: '1', text: 'wait', kind: 'prompt', deferUntilIdle: false } as const;
  const texts = ['a prompt', '!ls'];
  const view = show({
    queuedSubmissions: [waiting],
    // Gives the texts one after the other and then an empty one, while the queue that is drawn
    // stays the same.
    takeQueueForEditing: () => texts.shift() ?? '',
  });
  await view.see('wait');
  // Shell mode is on when the first Up brings back "a prompt", and must go off for it. The second
  // text carries its own "!", which turns the mode on again and is cut off.
  for (const key of ['!', '\x1b[A', '\r', '\x1b[A', '\r']) view.type(key);
  await vi.waitFor(() => expect(submit).toHaveBeenCalledTimes(2));
  expect(submit.mock.calls.map(([prompt, options]) => [prompt, options.shellModeActive])).toEqual([
    ['a prompt', false],
    ['ls', true],
  ]);
});

test('a file that was just made is found without another key', async () => {
  home.write('old.ts', '');
  const view = show();
  view.type('@old');
  await view.see('❯ old.ts');
  view.type('\x15');
  home.write('new.ts', '');
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6_000 });
  onTestFinished(() => void vi.useRealTimers());
  view.type('@new');
  await view.see('❯ new.ts');
});

test('behind a change of folder its files are offered', async () => {
  home.write('src/app.ts', '');
  const config = new Config({ sessionId: 's', targetDir: home.project });
  config.factories = {};
  const view = show({ config });
  view.type('@app');
  await view.see('❯ src/app.ts');
  view.type('\x15');
  // The same file now has to be named from the subfolder: "app.ts" instead of "src/app.ts".
  vi.spyOn(config, 'getTargetDir').mockReturnValue(`${home.project}/src`);
  view.type('@app');
  await view.see('❯ app.ts');
});

test('of a long path the end is shown, which tells files apart', async () => {
  const folder = 'packages/a-folder-with-a-rather-long-name/components';
  home.write(`${folder}/PromptInput.tsx`, '');
  const view = show();
  view.type('@PromptIn');
  // The whole path has 68 characters and the view 60 cells, so something must be cut, and it has
  // to be the front.
  await view.see('/components/PromptInput.tsx');
});

test.each<[what: string, keys: string, seen: string, work: string | undefined]>([
  ['nothing', '', 'Type a prompt', undefined],
  ['a text', 'moss', '> moss', 'prompt'],
  ['a picture alone', '\x1b[200~PICTURE\x1b[201~', '[a.png]', 'prompt'],
  ['a search for an earlier prompt', '\x12', 'type to search', 'elsewhere'],
])('a question that comes now interrupts %s', async (_what, keys, seen, work) => {
  home.write('../a.png', 'picture');
  const ref = createRef<PromptHandle>();
  const view = show({ ref });
  await view.see('Type a prompt');
  // The table of cases is built before beforeEach creates the home, so the real path can only be
  // put in here.
  view.type(keys.replace('PICTURE', join(home.project, '../a.png')));
  await view.see(seen);
  // A picture without text counts as a prompt. The search counts as "elsewhere" although nothing
  // has been typed into it.
  expect(ref.current?.getWork()).toBe(work);
});
