/*
 * Drives the program in a terminal and checks what the user sees and keeps there: the place he
 * reads, selections, dialogs and the screen of the shell. Settings are written before each test,
 * and the first test replaces them with its own `ui`. Long conversations aren't played through:
 * `recordSession` lets the program write one turn, multiplies it in the transcript, and the tests
 * resume that session by its id. Checks read the rows of `terminal.screen()`, and the raw output
 * where rows can't tell, as for copied text and for the amount that was drawn.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { WITH_WAITING_PARENT } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { nativeNode } from '@tarn-code/testkit/terminal/nativeNode';
import { startTerminal, type TerminalDriver } from '@tarn-code/testkit/terminal/terminalDriver';
import { beforeEach, expect, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, openTarn, server, useModelAndHome } from './support/scenario.ts';
import { findTranscript } from './support/transcripts.ts';

useModelAndHome({ signedIn: true });

beforeEach(() => {
  home.write(join(home.tarnHome, 'settings.json'), { ui: { useTerminalBuffer: true } });
});

const start = (size: { columns: number; rows: number }, ...programArguments: string[]) =>
  openTarn(programArguments, size);

/** A session with as many answers as wanted; the first and the last can be told. */
async function recordSession(count: number): Promise<string> {
  // One real run writes the first turn, so the copies have the form that the program itself gives
  // its records. If it left no transcript, reading `missing` fails here.
  server.addSteps({ text: 'Answer 1.' });
  await runTarn(['-p', 'Question 1'], { home });
  const path = findTranscript() ?? 'missing';
  const records = readFileSync(path, 'utf8')
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  // Each new record names the one before it as its parent, and the first of them names the last
  // record of the real run. A gap would cut the conversation in two.
  let parentUuid = records.at(-1).uuid;
  // Only prompt and answer are repeated. Other records of the run stay in the file once.
  const turn = records.filter(({ type }) => type === 'user' || type === 'assistant');
  const lines: string[] = [];
  // Turn 1 exists already, so a count of 2500 adds 2499 turns. The replacements start from the
  // first turn each time, which is why they always look for `Question 1` and `Answer 1.`.
  for (let number = 2; number <= count; number++) {
    for (const record of turn) {
      const text = JSON.stringify(record)
        .replaceAll('Question 1', `Question ${number}`)
        .replaceAll('Answer 1.', `Answer ${number}.`);
      const uuid = randomUUID();
      lines.push(JSON.stringify({ ...JSON.parse(text), uuid, parentUuid }));
      parentUuid = uuid;
    }
  }
  appendFileSync(path, `${lines.join('\n')}\n`);
  // The file is named after the session. A UUID has 36 characters: 32 hexadecimal digits and 4
  // hyphens.
  return /([0-9a-f-]{36})\.jsonl$/.exec(path)?.[1] ?? '';
}

/** Moves the pointer with the left button held down, from and to a row and a column from 0. */
function drag(terminal: TerminalDriver, ...way: Array<[row: number, column: number]>) {
  // This is a mouse report in the SGR form, which counts columns and rows from 1 and names the
  // column first. A press in row 4 and column 0 becomes `0;1;5M`.
  const report = (code: number, [row, column]: [number, number], end: string) =>
    terminal.write(`\x1b[<${code};${column + 1};${row + 1}${end}`);
  const [first = [0, 0], ...rest] = way;
  // Code 0 is the left button, and 32 added to it means a move while it is held. `M` ends a press
  // or a move, and `m` ends the release, which repeats the last place.
  report(0, first, 'M');
  for (const place of rest) report(32, place, 'M');
  report(0, way.at(-1) ?? first, 'm');
}

/**
 * The program copies with OSC 52, a sequence that carries the text in base64. Earlier copies stay
 * in the output, so a test waits for one more than it had before.
 */
function getCopied(terminal: TerminalDriver): string[] {
  const copies = terminal
    .output()
    .toString()
    .matchAll(/\x1b\]52;c;([\w+/=]*)\x07/g);
  return [...copies].map(([, text = '']) => Buffer.from(text, 'base64').toString());
}

// Both ways to draw must pass the same steps. They differ in what is left after quitting, so
// `last` names the text that must be there, with the hint on how to continue after it.
test.for([
  { ui: { useTerminalBuffer: true }, runtime: process.execPath, last: 'Line 59.' },
  { ui: { renderer: 'native' }, runtime: nativeNode, last: 'Goodbye!' },
])(
  'what is read stays in its place while an answer comes, in a session of thousands: $ui',
  async ({ ui, runtime, last }, { skip }) => {
    if (!runtime) return skip('It needs Node.js 26.9 or newer.');
    home.write(join(home.tarnHome, 'settings.json'), { ui });
    const id = await recordSession(2500);
    const terminal = await openTarn(['--resume', id], { columns: 80, rows: 24, runtime });
    await terminal.waitForText('Answer 2500.');
    // Sixty lines with 20 ms after each take at least 1.2 seconds, so the answer is still growing
    // while the reader goes to the top.
    const lines = Array.from({ length: 60 }, (_, line) => `Line ${line}.\n\n`);
    server.addSteps({
      pieces: lines.flatMap(text => [{ text }, { waitMs: 20 }]),
    });
    await terminal.type('tell me\n');
    await terminal.waitForText('Line 3.');
    terminal.press('ctrl+home');
    await terminal.waitForText('Answer 1.');
    // These rows are the place to be kept. Rows 1 to 15 are compared with it once the answer has
    // come to its end.
    const read = terminal.screen().lines.slice(0, 16);
    await terminal.waitForText(/↓ \d+ new rows/);
    // The words of 2500 turns alone are nearly 60,000 characters, so a program that drew the whole
    // conversation for the wheel would exceed the bound below.
    const before = terminal.output().length;
    for (const _ of Array(5)) terminal.click({ row: 3, column: 3 }, 'wheelDown');
    await terminal.waitForText('Question 6');
    // The rows and the bar, and not the conversation.
    expect(terminal.output().length - before).toBeLessThan(40_000);
    terminal.press('ctrl+home');
    // Row 2 tells that the jump is done. The comparison comes only after the model has finished,
    // so the rows have stood through the growth of the whole answer.
    await terminal.waitUntil(({ lines: shown }) => shown[2] === read[2]);
    await terminal.waitUntil(() => server.requests.at(-1)?.answeredAt);
    expect(terminal.screen().lines.slice(1, 16)).toEqual(read.slice(1));

    terminal.press('ctrl+end');
    await terminal.waitForText('Line 59.');
    // In a dialog the wheel moves its list, and above it the conversation.
    await terminal.type('/model\n');
    await terminal.waitForText('❯ test-model');
    terminal.click('❯ test-model', 'wheelDown');
    await terminal.waitForText('❯ Tarn Coder');
    // Row 1 belongs to the conversation. It must keep its text while the wheel turns over the
    // list, and change when the wheel turns over that row itself.
    const above = terminal.screen().lines[1];
    terminal.click('❯ Tarn Coder', 'wheelUp');
    await terminal.waitForText('❯ test-model');
    expect(terminal.screen().lines[1]).toBe(above);
    terminal.click({ row: 1, column: 3 }, 'wheelUp');
    await terminal.waitUntil(({ lines: shown }) => shown[1] !== above);
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
    terminal.press('ctrl+end');
    await terminal.waitForText('Line 59.');
    await terminal.type('/quit\n');
    expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [], childrenLeft: [] });
    const left = terminal.screen().lines.join('\n');
    expect(left.slice(left.indexOf(last))).toMatch(/\nTo continue this session/);
    expect(left).toContain(last);
    // The line break keeps `Question 1` from being found in `Question 1000`.
    expect(terminal.screen().scrollback.join('\n')).not.toContain('Question 1\n');
    await terminal.close();
  },
);

test('a long block of code is read while it grows, and a prompt leads back to the end', async () => {
  const terminal = await start({ columns: 60, rows: 20 });
  // The hold after 200 lines stops the answer while the reader pages up. `value 199` is therefore
  // the last line to arrive before it, and the other 100 wait for the release.
  const lines = Array.from({ length: 300 }, (_, line) => ({ text: `value ${line}\n` }));
  server.addSteps({
    pieces: [
      { text: '```\n' },
      ...lines.slice(0, 200),
      { hold: 'reader' },
      ...lines.slice(200),
      { text: '```\n' },
    ],
  });
  await terminal.type('code\n');
  await terminal.waitForText('value 199');
  terminal.press('pageup');
  await terminal.waitUntil(({ lines: shown }) => !shown.some(line => line.includes('value 199')));
  const read = () => terminal.screen().lines.flatMap(line => /value \d+/.exec(line) ?? []);
  const seen = read();
  // Without a lower bound, an empty reading would pass the comparison below, because `slice(0, 0)`
  // equals an empty list.
  expect(seen.length).toBeGreaterThan(8);
  server.release('reader');
  // The release brings 100 more lines, so a count from 100 to 199 is expected.
  await terminal.waitForText(/↓ 1\d\d new rows/);
  expect(read().slice(0, seen.length)).toEqual(seen);

  // A prompt that has to wait for the end of the turn leaves the reader where he is.
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('esc to cancel')));
  server.addSteps({ text: 'The next answer.' });
  await terminal.type('go on\n');
  await terminal.waitForText('The next answer.');
  await terminal.close();
});

test('the shell gets its screen back, also in another size and from a program that was killed', async () => {
  // A real shell is the parent, so that stopping, `fg` and the killed program go through its job
  // control. `PS1` gives it a prompt that can be waited for.
  const terminal = startTerminal('bash', ['--norc', '-i'], {
    cwd: home.project,
    columns: 80,
    rows: 24,
    env: { ...home.env, ...WITH_WAITING_PARENT, PS1: 'shell> ' },
  });
  await terminal.waitForText('shell>');
  await terminal.type(`'${process.execPath}' '${tarnProgram}'\n`);
  await terminal.waitForText('Type a prompt');
  terminal.press('ctrl+z');
  await terminal.waitForText('Stopped');
  // The terminal shrinks while the program is stopped. Once continued, it must draw for the new
  // height: its prompt line then stands in row 13 of 16, counted from 0.
  terminal.resize(70, 16);
  await terminal.type('fg\n');
  await terminal.waitUntil(({ lines }) => lines[13]?.includes('Type a prompt'));

  const program = terminal.childProcesses().at(-1);
  // A process can't catch SIGKILL, so it has no chance to put the terminal back itself. Still no
  // mode may be left when the shell ends.
  process.kill(program?.pid ?? 0, 'SIGKILL');
  await terminal.waitForText(/shell> *$/m);
  await terminal.type('exit\n');
  expect((await terminal.exit()).modesLeft).toEqual([]);
  await terminal.close();
});

test('a selection is copied as the text that it was', async () => {
  // Longer than the 60 columns, so it wraps. The link and the characters of double width make
  // places on the screen differ from places in the text.
  const sentence =
    'A long paragraph with a [link to the page](https://example.com/a) and 中文字符在这里 that goes on for more than one row of this terminal.';
  server.addSteps({
    text: `${sentence}\n\n\`\`\`js\nconst a = 1;\nconst b = 2;\n\`\`\`\n\nThe end.`,
  });
  const terminal = await start({ columns: 60, rows: 30 });
  await terminal.type('go\n');
  await terminal.waitForText('The end.');
  // Waits for the end of the turn, since rows that still move would make the places found below
  // wrong.
  await terminal.waitUntil(({ lines }) => !lines.some(line => line.includes('esc to cancel')));
  const find = (text: string) => terminal.screen().lines.findIndex(line => line.includes(text));
  const first = find('A long');
  drag(terminal, [first, 0], [first + 1, 5], [find('terminal.'), 50]);
  await expect.poll(() => getCopied(terminal)).toHaveLength(1);
  expect(getCopied(terminal)[0]).toContain('中文字符在这里 that goes on');
  // The wraps of the terminal are no part of the text, so the paragraph is one line again, without
  // the sign and the runs of spaces from the screen.
  expect(getCopied(terminal)[0]).not.toMatch(/\n|✦| {2}/);
  await terminal.waitForText('Copied.');

  drag(terminal, [find('const a'), 0], [find('const b'), 59]);
  await expect.poll(() => getCopied(terminal)).toHaveLength(2);
  // The line breaks of the code itself stay, unlike the wraps above. The blanks up to column 59
  // don't come along.
  expect(getCopied(terminal)[1]).toBe('const a = 1;\nconst b = 2;');

  const word = { row: first, column: terminal.screen().lines[first]?.indexOf('paragraph') ?? 0 };
  // Two clicks on one cell select the word there and copy it.
  terminal.click(word);
  terminal.click(word);
  await expect.poll(() => getCopied(terminal)).toHaveLength(3);
  expect(getCopied(terminal)[2]).toBe('paragraph');
  await terminal.close();
});

test.each([
  [60, 10],
  [200, 50],
])('dialogs and the conversation share %i columns and %i rows', async (columns, rows) => {
  const id = await recordSession(5);
  const terminal = await start({ columns, rows }, '--resume', id);
  await terminal.waitForText('Answer 5.');
  // At 10 rows as at 50, a dialog must show its own text and take the place of the prompt line,
  // which Escape brings back.
  for (const [command, text] of [
    ['/resume', 'Enter to resume'],
    ['/rewind', '#5 Question'],
    ['/help', 'Esc closes'],
  ] as const) {
    await terminal.type(`${command}\n`);
    await terminal.waitUntil(
      ({ lines }) =>
        lines.some(line => line.includes(text)) &&
        !lines.some(line => line.includes('Type a prompt')),
    );
    terminal.press('escape');
    await terminal.waitForText('Type a prompt');
  }
  await terminal.close();
});
