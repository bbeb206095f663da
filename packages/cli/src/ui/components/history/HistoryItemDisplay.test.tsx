/*
 * Draws entries of the conversation into strings and compares the rows that a user would see. The
 * tests cover the look of single entries, the height that running ones may take, text that tries
 * to act on the terminal, and entries that are unknown or fail. They go through the same
 * components as the interface, so a change in a message component can show up here too.
 */
import { stripVTControlCharacters } from 'node:util';
import { Config } from '@tarn-code/core/config/config';
import { compactToolResultDisplayForHistory } from '@tarn-code/core/sessions/recording/compactDisplay';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { expect, test } from 'vitest';
import {
  type HistoryItemContent,
  type ToolCallDisplay,
  USER_SHELL_NAME,
} from '../../history/historyItem.ts';
import { Text } from '../../renderer/elements.ts';
import { renderToString } from '../../renderer/inkToolkit.ts';
import { consumeLastRenderError } from '../../renderer/lastRenderError.ts';
import { describeTruncation } from '../messages/DiffResultRenderer.tsx';
import { cutResult } from '../messages/StringResultRenderer.tsx';
import { ErrorBoundary } from './ErrorBoundary.tsx';
import { HistoryItemDisplay, type HistoryItemView } from './HistoryItemDisplay.tsx';
import { PendingItems } from './PendingItems.tsx';

const config = new Config({});

/**
 * Keeps the escape codes, which the test with hostile text has to see. The width of the view and
 * the columns of the output agree at 60, unless a test overrides the view.
 */
const drawRaw = (item: HistoryItemContent, view: Partial<HistoryItemView> = {}) =>
  renderToString(<HistoryItemDisplay item={item} width={60} config={config} {...view} />, {
    columns: 60,
  });
/**
 * Removes the escape codes and the blanks that fill a row, so that the tests can compare plain
 * text row by row. An empty string in a result is therefore a blank row.
 */
const draw = (...given: Parameters<typeof drawRaw>) =>
  stripVTControlCharacters(drawRaw(...given))
    .split('\n')
    .map(line => line.trimEnd());

/**
 * A finished call with the least it needs. A test that puts several into one group gives the
 * others their own callId.
 */
const call = (rest: Partial<ToolCallDisplay>): ToolCallDisplay => {
  return { callId: '1', name: 'Edit', description: 'a.txt', status: 'Success', ...rest };
};

// The first part brings the sign and the distance above, the second its own line breaks. Together
// they must give the rows of the whole answer, or the text would jump when a growing answer is
// split.
test('an answer that was drawn in parts looks like a whole one', () => {
  const whole = draw({ type: 'vururi', text: '\n\nOne.\n\nTwo.' });
  const parts = [
    ...draw({ type: 'vururi', text: 'One.' }),
    ...draw({ type: 'vururi_content', text: '\n\nTwo.' }),
  ];
  expect(whole).toEqual(['', '✦ One.', '', '  Two.']);
  expect(parts).toEqual(whole);
});

test('arguments stand below the call for whoever wants to see them', () => {
  // The escape sequence must not reach the terminal as it is, and 200 letters are too long for
  // what is shown: the arguments end with "…" after two rows.
  const tools = [call({ args: { path: 'a.txt', text: `\u001b[2J${'x'.repeat(200)}` } })];
  expect(draw({ type: 'tool_group', tools })).toEqual(['✓ Edit a.txt']);
  const [, ...rows] = draw({ type: 'tool_group', tools }, { showToolCallArgs: true });
  expect(rows).toHaveLength(2);
  expect(rows.join('\n')).toMatch(/^ {2}\{"path":"a\.txt","text":"[^\u001b]*…$/);
});

test('calls show what became of them', () => {
  const fileDiff = createPatchSmart('a.txt', 'one\n', 'two\n');
  const diff = { fileDiff, fileName: 'a.txt', originalContent: 'one\n', newContent: 'two\n' };
  const todos = [
    { id: '1', content: 'First', status: 'completed' },
    { id: '2', content: 'Then', status: 'in_progress' },
  ];
  // The diff shows the line number before the old and the new text. The failed call asks for
  // Markdown, yet its backticks must stay, since they belong to the message.
  const tools = [
    call({ resultDisplay: diff }),
    call({
      callId: '2',
      name: 'Bash',
      description: 'ls',
      status: 'Error',
      resultDisplay: 'No `ls`.',
      // An error may quote code.
      renderOutputAsMarkdown: true,
    }),
    call({
      callId: '3',
      name: 'Todo',
      description: '',
      resultDisplay: { type: 'todo_list', todos },
    }),
  ];
  expect(draw({ type: 'tool_group', tools })).toEqual([
    '✓ Edit a.txt',
    '  1 - one',
    '  1 + two',
    '✗ Bash ls',
    '  No `ls`.',
    '✓ Todo',
    '  ● First',
    '  ◐ Then',
  ]);
});

// The command of the user appears without the row that names the call, so its output stands alone.
// For the mentioned file, "Read File" and "Read file a.txt" shrink to "Read a.txt".
test('of a command of the user nothing is repeated, and what he mentions is read quietly', () => {
  const own = call({ name: USER_SHELL_NAME, description: 'ls', resultDisplay: 'a.txt' });
  expect(draw({ type: 'tool_group', tools: [own] })).toEqual(['  a.txt']);
  const mentioned = call({ name: 'Read File', description: 'Read file a.txt' });
  expect(draw({ type: 'tool_group', tools: [mentioned] })).toEqual(['✓ Read a.txt']);
});

test('a blank behind a full row does not begin the next one', () => {
  // Of 60 columns the sign and its blank take 2, so a word of 58 fills the row exactly. The blank
  // behind it no longer fits and must vanish instead of indenting "and more" by one more column.
  const word = 'x'.repeat(58);
  const rows = draw({ type: 'info', text: `${word} and more` });
  expect(rows).toEqual([`ℹ ${word}`, '  and more']);
});

// The history keeps a compacted form of the 30000 lines, and the display cuts again. The number
// has to cover both cuts: the first line shown is 29702, so 29701 stand above it and 299 are left.
test('the lines above a long output are counted, also those that the history left out', () => {
  const output = Array.from({ length: 30_000 }, (_, index) => `${index + 1}`).join('\n');
  const resultDisplay = compactToolResultDisplayForHistory(output);
  const own = call({ name: USER_SHELL_NAME, description: 'seq', resultDisplay });
  const [first, second] = draw({ type: 'tool_group', tools: [own] });
  expect([first, second]).toEqual(['  ... 29701 lines above ...', '  29702']);
});

// Twelve calls with 50 lines each would need over 600 rows. With a height of 3 there is not even a
// row for each call, so whole calls have to be left out as well.
test.each([3, 8, 15, 40])('%i rows are enough for any group that runs', height => {
  const lines = Array.from({ length: 50 }, (_, index) => `line ${index}`).join('\n');
  const tools = Array.from({ length: 12 }, (_, index) =>
    call({ callId: `${index}`, status: 'Executing', resultDisplay: lines }),
  );
  const view = { isPending: true, availableTerminalHeight: height };
  expect(draw({ type: 'tool_group', tools }, view).length).toBeLessThanOrEqual(height);
});

// The running call stands between ten waiting ones on either side, with 12 rows for the 21 calls.
// The pattern asks for its own row, a count of hidden lines, some output and a waiting call below
// it, in this order.
test('the call that runs keeps its place and its rows among many others', () => {
  const view = { isPending: true, availableTerminalHeight: 12 };
  const output = Array.from({ length: 9 }, (_, index) => `line ${index}`).join('\n');
  const running = call({ status: 'Executing', description: 'now', resultDisplay: output });
  const others = Array.from({ length: 20 }, (_, index) =>
    call({ callId: `later ${index}`, status: 'Pending', description: 'later' }),
  );
  const crowded = draw(
    { type: 'tool_group', tools: [...others.slice(10), running, ...others.slice(0, 10)] },
    view,
  );
  expect(crowded.join('\n')).toMatch(/now\n.*lines above.*\n(?:.*line \d\n)+.*later/);

  const done = call({ callId: 'done', description: 'done', resultDisplay: 'Not found.' });
  const [, ...rows] = draw({ type: 'tool_group', tools: [running, done] }, view);
  expect(rows.slice(0, 9).join('')).toContain('line 0');
  expect(rows.at(-1)).toContain('Not found.');
});

// Here four entries share the height, and two of them are far longer than the screen. At 6 rows
// there is little more than one row for each, so the limit must hold for their sum, distances
// included.
test.each([6, 10, 24, 60])('a conversation in progress fits into %i rows', height => {
  const long = 'Some words that go on and on. '.repeat(20);
  const lines = `${long}\n`.repeat(20);
  const running = call({ status: 'Executing', resultDisplay: lines, description: lines });
  for (const growing of [
    { type: 'vururi', text: lines },
    { type: 'tool_group', tools: [running, { ...running, callId: '2' }] },
  ] satisfies HistoryItemContent[]) {
    const items: HistoryItemContent[] = [
      { type: 'user', text: lines },
      growing,
      { type: 'error', text: long, hint: 'Retrying' },
      { type: 'retry_countdown', text: 'Retrying' },
    ];
    const drawn = renderToString(
      <PendingItems items={items} availableTerminalHeight={height} width={50} config={config} />,
      { columns: 50 },
    );
    expect(drawn.split('\n').length).toBeLessThanOrEqual(height);
  }
});

/**
 * Mixes escape sequences, a mark that reverses the direction of text, a control character above
 * 0x7f and a carriage return with plain letters. The entries below put it into their various text
 * fields, since each of them may be drawn by different code.
 */
const HOSTILE = 'a\x1b]0;title\x07b\x1b[2Jc\u202ed\x9b5mé\rf';

test.each<HistoryItemContent>([
  { type: 'user', text: HOSTILE },
  { type: 'vururi', text: HOSTILE },
  { type: 'vururi_thought', text: HOSTILE, subject: HOSTILE },
  { type: 'info', text: HOSTILE, linkUrl: 'https://example.org', linkText: HOSTILE },
  { type: 'error', text: HOSTILE, hint: HOSTILE },
  { type: 'user_prompt_submit_blocked', reason: HOSTILE },
  {
    type: 'tool_group',
    tools: [
      call({ name: HOSTILE, description: HOSTILE, resultDisplay: HOSTILE }),
      call({
        callId: '2',
        resultDisplay: {
          fileName: HOSTILE,
          originalContent: '',
          newContent: '',
          fileDiff: createPatchSmart('a', '', HOSTILE),
        },
      }),
      call({
        callId: '3',
        resultDisplay: { type: 'todo_list', todos: [{ content: HOSTILE, status: HOSTILE }] },
      }),
    ],
  },
])('nothing in an entry acts on the terminal: $type', item => {
  // Colours and links are ours.
  const drawn = drawRaw(item).replace(
    /\x1b\[[\d;]*m|\x1b\]8;;(?:https:\/\/example\.org)?\x07/g,
    '',
  );
  // The line feed, 0x0a, is left out of the ranges because it ends the rows. A tab or a carriage
  // return fails the test.
  expect(drawn).not.toMatch(/[\x00-\x09\x0b-\x1f\x7f-\x9f\u202e]/);
});

function Broken(): never {
  throw new Error('Oh no.');
}

// The cast lets a kind through that the types do not allow, as an entry read from a file could
// have it. In the second half, the text beside the boundary must survive the throw.
test('an unknown entry is mentioned, and a broken one stays alone', () => {
  expect(draw({ type: 'from_the_future' } as never).join(' ')).toContain('from_the_future');
  const drawn = renderToString(
    <>
      <Text>before</Text>
      <ErrorBoundary recordForExitEcho>
        <Broken />
      </ErrorBoundary>
    </>,
  );
  expect(stripVTControlCharacters(drawn)).toBe(
    'before\nSomething went wrong while rendering.\nOh no.',
  );
  // Taking the error also clears it, so the second call finds nothing. This also keeps it from
  // leaking into a later test.
  expect(consumeLastRenderError()?.message).toBe('Oh no.');
  expect(consumeLastRenderError()).toBeUndefined();
});

// A carriage return starts the row over, so 10% and 55% give way to 100%. The returns right before
// a line break must not wipe out that last state.
test('of a progress that was written over itself, its last state is shown', () => {
  const resultDisplay = ' 10%\r 55%\r100%\r\r\ndone\r\n';
  expect(draw({ type: 'tool_group', tools: [call({ resultDisplay })] })).toEqual([
    '✓ Edit a.txt',
    '  100%',
    '  done',
  ]);
});

// "**Then**" fills its row and loses its marks, while the stars in "2**3" belong to the text and
// stay.
test('the subjects of a thought stand without their marks', () => {
  const text = 'I look.\n\n**Then**\n\n2**3';
  const lines = draw({ type: 'vururi_thought', subject: 'First', text });
  expect(lines).toEqual(['', '∴ First', '  I look.', '', '  Then', '', '  2**3']);
});

// With a length known for the omitted diff the text names it, otherwise it just says that
// something was cut. The string has 100001 characters, one more than is kept: the leading x goes,
// and three dots take its place.
test('what is left out is said', () => {
  const saved = { fileDiff: '', fileName: 'a', truncatedForSession: true };
  expect(describeTruncation({ ...saved, fileDiffTruncated: true, fileDiffLength: 5000 })).toContain(
    'omitted from JSONL (5000 chars).',
  );
  expect(describeTruncation(saved)).toContain('truncated in JSONL.');
  expect(cutResult(`x${'y'.repeat(100_000)}`)).toBe(`...${'y'.repeat(100_000)}`);
});
