/*
 * Runs the real toolkit on a BufferStage and feeds what the stage writes to an emulated terminal.
 * So a test can look at three things: the raw output, the rows a user would see, and the frame
 * that the stage remembers for selecting. Frames arrive some time after a render, which is why
 * each test waits for a text before it checks or clears anything.
 */
import { EventEmitter } from 'node:events';
import { createEmulator } from '@tarn-code/testkit/terminal/emulator';
import { readScreen } from '@tarn-code/testkit/terminal/screen';
import { MODERN_TERMINAL } from '@tarn-code/testkit/terminal/terminalTraits';
import type { ReactNode } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { disableMouseEvents } from '../input/mouseReports.ts';
import { MarkdownDisplay } from '../markdown/MarkdownDisplay.tsx';
import { getSelectedText } from '../selection/selectionText.ts';
import { lineSpanAt, wordSpanAt } from '../selection/wordSpans.ts';
import { BufferStage } from './bufferStage.ts';
import { Box, Text } from './elements.ts';
import { render } from './inkToolkit.ts';
import { ScreenLayout } from './ScreenLayout.tsx';
import { markAsDecoration } from './textRows.ts';

// Where tests run on a build machine the toolkit would draw nothing.
vi.mock('is-in-ci', () => ({ default: false }));

function draw(children: ReactNode, columns: number, rows: number) {
  const { screen } = createEmulator({ columns, rows }, MODERN_TERMINAL, () => {});
  const written: string[] = [];
  const target = Object.assign(new EventEmitter(), { columns, rows });
  // Synchronizing is set here because its default depends on the terminal the tests run in, and
  // its marks would get into `written`.
  const stage = new BufferStage(
    target,
    text => {
      written.push(text);
      screen.write(text);
    },
    { synchronizes: false },
  );
  const wrap = (content: ReactNode) => (
    <ScreenLayout buffer={stage} height={rows}>
      {content}
    </ScreenLayout>
  );
  // The toolkit's type is that of a terminal's stream, of which it uses little.
  const stdout = stage as unknown as NodeJS.WriteStream;
  const app = render(wrap(children), { stdout, patchConsole: false, maxFps: 1000 });
  onTestFinished(() => app.unmount());
  return {
    stage,
    written,
    getLines: () => readScreen(screen).lines,
    see: (text: string) =>
      vi.waitFor(() => expect(readScreen(screen).lines.join('\n')).toContain(text)),
    update: (content: ReactNode) => app.rerender(wrap(content)),
  };
}

test('of a new frame only the rows that differ are written', async () => {
  // The first row takes 4 + 14 = 18 cells, the full width. Erasing behind it would cost its last
  // letter.
  const rowsWith = (name: string) => ['漢字 of full width', 'second', name].join('\n');
  const { written, getLines, see, update } = draw(<Text>{rowsWith('third')}</Text>, 18, 5);
  await see('third');
  // Emptied in place, since the stage goes on pushing into this very array.
  written.length = 0;
  update(<Text>{rowsWith('changed')}</Text>);
  await see('changed');
  expect(written.join('')).not.toMatch(/second|漢/);
  // Three lines in five rows: the layout pushes them to the bottom.
  expect(getLines()).toEqual(['', '', '漢字 of full width', 'second', 'changed']);
});

test('a character that takes more cells than it should spoils no other row', async () => {
  const rowsWith = (text: string) => <Text>{`first\n${text}\nlast`}</Text>;
  const { getLines, see, update } = draw(rowsWith('short'), 20, 3);
  await see('last');
  // Counted as two cells each, the five families fit: 4 + 10 + 4 = 18 of 20. A terminal that shows
  // their four members singly needs 48.
  update(rowsWith(`now ${'👩‍👩‍👧‍👦'.repeat(5)} end`));
  await see('now');
  const lines = getLines();
  expect([lines[0], lines[2]]).toEqual(['first', 'last']);
});

test('a program that gets the terminal gets no frames, and no reports of the mouse', async () => {
  const { stage, written, see, update } = draw(<Text>first</Text>, 20, 3);
  await see('first');
  stage.eraseNow();
  written.length = 0;
  disableMouseEvents(stage);
  update(<Text>second</Text>);
  // The emulator never gets to show this frame, so the wait looks at the stage, which keeps the
  // lines even while it is away.
  const getDrawn = () => stage.frame.cells.flat().map(({ value }) => value);
  await vi.waitFor(() => expect(getDrawn().join('')).toContain('second'));
  // Mode switches pass by the check that holds back everything else.
  expect(written.join('')).toBe('\x1b[?1006l\x1b[?1000l');
});

test('a wrapped text is read as one line, without what the layout has added', async () => {
  const text = `- One item that goes on [behind a link](https://example.com) in the next row, 中文字符在这里。
\n\n\`\`\`js\nconst a = 1;\n\n  return a;\n\`\`\``;
  const { stage, see } = draw(
    <Box>
      <Box ref={markAsDecoration}>
        <Text>{'> '}</Text>
      </Box>
      <MarkdownDisplay text={text} contentWidth={28} />
    </Box>,
    30,
    14,
  );
  await see('return a');
  const { frame } = stage;
  const find = (part: string) =>
    frame.cells.findIndex(row =>
      row
        .map(({ value }) => value)
        .join('')
        .includes(part),
    );
  // Whole rows are selected, from the first cell to the last of 30, so the `> ` and the
  // indentation lie inside the selection and have to be dropped by the reading.
  const read = (from: string, to: string) =>
    getSelectedText(frame, { sx: 0, sy: find(from), ex: 29, ey: find(to) });
  expect(read('One item', '里')).toBe(
    '• One item that goes on behind a link (https://example.com) in the next row, 中文字符在这里。',
  );
  // The blank line and the two spaces before `return` belong to the code and stay.
  expect(read('const a', 'return')).toBe('const a = 1;\n\n  return a;');

  const row = find('const a');
  // The code starts in column 4, so `const` covers 4 to 8, both ends included.
  expect(wordSpanAt(frame, 5, row)).toEqual({ sx: 4, ex: 8, sy: row, ey: row });
  // Column 11 is the space between `a` and `=`.
  expect(wordSpanAt(frame, 11, row)).toBeUndefined();
  // Asked from column 0, outside the code, the span still covers just its twelve characters, 4 to
  // 15.
  expect(lineSpanAt(frame, 0, row)).toEqual({ sx: 4, ex: 15, sy: row, ey: row });
});
