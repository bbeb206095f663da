/*
 * Renders real frames through an OutputStage into an emulated terminal and compares what is left
 * there. openStage builds the chain: the toolkit writes to the stage, and what the stage sends is
 * recorded as text and fed to the emulator. Tests then change the view, the size or the stage's
 * own state, and read history and visible rows together as one list. Each step has to be awaited
 * before reading, because frames and resize events arrive late. The redraw tests also depend on
 * the toolkit printing an entry only once, by its position in the list.
 */
import { EventEmitter } from 'node:events';
import { createEmulator } from '@tarn-code/testkit/terminal/emulator';
import { readScreen } from '@tarn-code/testkit/terminal/screen';
import { MODERN_TERMINAL } from '@tarn-code/testkit/terminal/terminalTraits';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Static, Text } from './elements.ts';
import { render } from './inkToolkit.ts';
import { OutputStage } from './outputStage.ts';

// Where tests run on a build machine the toolkit would draw nothing.
vi.mock('is-in-ci', () => ({ default: false }));

/**
 * `printed` is the whole list so far, not just what is new. The toolkit remembers how many entries
 * it has printed and writes those after that count, so a shorter list prints nothing.
 */
interface View {
  printed: readonly string[];
  live: readonly string[];
}

/**
 * The view starts with a live `prompt` and nothing printed, so a first frame is already on its way
 * when this returns. `before` reaches the screen ahead of the stage, which knows nothing of it.
 */
function openStage(columns: number, rows: number, before = '') {
  const { screen } = createEmulator({ columns, rows }, MODERN_TERMINAL, () => {});
  // A bare line feed only moves the cursor down. The carriage return, which a terminal driver
  // would normally add, brings it back to the first column.
  if (before) screen.write(before.replaceAll('\n', '\r\n'));
  const target = Object.assign(new EventEmitter(), { columns, rows });
  let written = '';
  const stage = new OutputStage(target, text => {
    // Recorded before the line feeds are changed, so tests can search exactly what the stage sent.
    written += text;
    screen.write(text.replaceAll('\n', '\r\n'));
  });
  const draw = ({ printed, live }: View) => (
    <>
      <Static items={[...printed]}>{line => <Text key={line}>{line}</Text>}</Static>
      <Text>{live.join('\n')}</Text>
    </>
  );
  const app = render(draw({ printed: [], live: ['prompt'] }), {
    // The toolkit's type is that of a terminal's stream, of which it uses little.
    stdout: stage as unknown as NodeJS.WriteStream,
    patchConsole: false,
    maxFps: 1000,
  });
  onTestFinished(() => app.unmount());
  // The pause lets the toolkit draw and lets the stage pass on a resize, which it does only in a
  // later turn of the event loop. The empty write then waits for the emulator to work through what
  // was queued before it.
  const settle = async () => {
    await new Promise(resolve => setTimeout(resolve, 30));
    await new Promise<void>(resolve => screen.write('', resolve));
  };
  return {
    stage,
    app,
    getWritten: () => written,
    // Goes past the stage: neither its record of printed lines nor `getWritten` learns of this
    // text.
    writeAsShell: (text: string) => screen.write(text.replaceAll('\n', '\r\n')),
    show: async (view: View) => {
      app.rerender(draw(view));
      await settle();
    },
    // The emulator changes first and may wrap its rows anew, as a real terminal does before the
    // program hears of it. The new sizes must be in place before the event, since its listeners
    // read them from the target.
    resize: async (newColumns: number, newRows: number) => {
      screen.resize(newColumns, newRows);
      Object.assign(target, { columns: newColumns, rows: newRows });
      target.emit('resize');
      await settle();
    },
    settle,
    // Joins history and visible screen, so a row lost or doubled while scrolling shows up. Empty
    // rows at the end are dropped, but those in between stay.
    read: () => {
      const { scrollback, lines, cursor } = readScreen(screen);
      return { lines: [...scrollback, ...lines].join('\n').trimEnd().split('\n'), cursor };
    },
  };
}

// With 6 rows a frame may show 5, so of the 13 live rows `row 8` to `prompt` remain. The printed
// entries must still stand above them once, and reappear directly above the small frame.
test('a frame that is taller than the terminal shows its end, and costs no history', async () => {
  const { show, read, getWritten } = openStage(20, 6);
  await show({ printed: ['one', 'two'], live: ['prompt'] });
  const tall = Array.from({ length: 12 }, (_, index) => `row ${index}`);
  await show({ printed: ['one', 'two'], live: tall });
  await show({ printed: ['one', 'two'], live: [...tall, 'prompt'] });
  expect(read().lines).toEqual(['one', 'two', 'row 8', 'row 9', 'row 10', 'row 11', 'prompt']);
  await show({ printed: ['one', 'two', 'three'], live: ['prompt'] });
  expect(read().lines).toEqual(['one', 'two', 'three', 'prompt']);
  // These sequences erase the whole screen and the history.
  expect(getWritten()).not.toMatch(/\x1b\[[23]J/);
});

// At 10 columns each row of 38 letters takes 4 rows, so the frame grows from 3 rows to 9. A cursor
// in cell 35 of the second row then stands 7 rows below the top of the frame instead of 1, which
// erasing has to reckon with.
test.each([false, true])(
  'nothing remains after a change of the width (cursor placed: %s)',
  async hasCursor => {
    const { stage, show, resize, read } = openStage(40, 12);
    if (hasCursor) stage.setCursor({ x: 35, y: 1 });
    const live = ['a'.repeat(38), 'b'.repeat(38), 'prompt'];
    await show({ printed: ['before'], live });
    await resize(10, 12);
    await resize(40, 12);
    expect(read().lines).toEqual(['before', ...live]);
  },
);

// The 7 choices need more room than the one-row prompt had, so they go to the cover, with the last
// 3 entries filling up the 10 rows. No history is read while it is open.
test.each([false, true])(
  'a tall dialog leaves no hole behind, and costs no row (resized: %s)',
  async isResized => {
    vi.stubEnv('TERM', 'xterm');
    onTestFinished(() => void vi.unstubAllEnvs());
    const { stage, show, resize, read } = openStage(20, 10);
    const entries = Array.from({ length: 12 }, (_, index) => `entry ${index}`);
    await show({ printed: entries, live: ['prompt'] });
    const dialog = Array.from({ length: 7 }, (_, index) => `choice ${index}`);
    // Must come before the frame: the stage decides where to draw when a frame arrives.
    stage.setCovered('dialog', true);
    await show({ printed: entries, live: dialog });
    expect(read().lines).toEqual([...entries.slice(-3), ...dialog]);
    if (isResized) for (const rows of [7, 10]) await resize(20, rows);
    const more = [...entries, 'printed meanwhile'];
    // While covered, the stage holds back the new entry and shows it only on the cover. It is
    // printed for good when the next frame after `setCovered('dialog', false)` uncovers the
    // screen.
    await show({ printed: more, live: dialog });
    expect(read().lines).toEqual([...more.slice(-3), ...dialog]);
    stage.setCovered('dialog', false);
    await show({ printed: more, live: ['prompt'] });
    expect(read().lines).toEqual([...more, 'prompt']);
  },
);

test.each([false, true])(
  'only rows that have changed are written (cursor placed: %s)',
  async hasCursor => {
    const { stage, show, read, getWritten } = openStage(12, 6);
    const printed = ['printed'];
    // Among the cases are a row that fills all 12 columns, wide characters, empty rows, and a
    // frame of 6 rows of which only 5 fit. The first four differ only in their second row.
    const frames = [
      ['one', 'two', 'three', 'prompt'],
      ['one', 'two and two', 'three', 'prompt'],
      ['one', 'twelve cells', 'three', 'prompt'],
      ['one', '日本', 'three', 'prompt'],
      ['prompt'],
      ['', 'two', '', '', 'prompt'],
      ['two', 'three', 'four', 'five', 'six', 'prompt'],
      ['six', 'prompt'],
    ];
    await show({ printed, live: frames[0]! });
    for (const live of frames.slice(1)) {
      if (hasCursor) stage.setCursor({ x: 2, y: live.length - 1 });
      // Taken after the cursor was placed, so only the output of the next frame is examined.
      const { length } = getWritten();
      await show({ printed, live });
      expect(read().lines).toEqual([...printed, ...live.slice(-5)]);
      if (live[2] === 'three') expect(getWritten().slice(length)).not.toMatch(/one|three|prompt/);
    }
    await show({ printed: ['printed', 'more'], live: ['prompt'] });
    expect(read().lines).toEqual(['printed', 'more', 'prompt']);
  },
);

// The frame once had 4 rows, and those below the prompt are still free of entries. A dialog of 3
// rows fits there, so the terminal must not be switched to its alternate screen.
test('a dialog for which there is room stays where it is', async () => {
  vi.stubEnv('TERM', 'xterm');
  onTestFinished(() => void vi.unstubAllEnvs());
  const { stage, show, getWritten } = openStage(20, 10);
  await show({ printed: ['one'], live: ['a', 'b', 'c', 'prompt'] });
  await show({ printed: ['one'], live: ['prompt'] });
  stage.setCovered('dialog', true);
  await show({ printed: ['one'], live: ['a', 'b', 'c'] });
  expect(getWritten()).not.toContain('\x1b[?1049h');
});

// The text has 2 + 40 cells for 20 columns and must be cut. Two letters and nine wide characters
// fill the row exactly, so a mark for the cut would be one cell too many. Just one row may remain,
// with the last sign.
test('a row that is a cell too wide leaves nothing behind', async () => {
  const { app, settle, read } = openStage(20, 10);
  for (const sign of ['a', 'b', 'c']) {
    app.rerender(<Text wrap="truncate">{`${sign}b${'中'.repeat(20)}`}</Text>);
    await settle();
  }
  expect(read().lines).toEqual([expect.stringMatching(/^cb中{8}/)]);
});

// Each family is three emoji joined into one character. At two cells each, eight take 16 of 20
// columns, but a terminal that gives every emoji two cells needs 48.
test('a row for which the terminal needs more cells than we think leaves nothing behind', async () => {
  const { show, read } = openStage(20, 8);
  const family = '\u{1f469}\u200d\u{1f469}\u200d\u{1f467}';
  for (const sign of ['a', 'b', 'c']) {
    await show({ printed: [], live: [sign, family.repeat(8), 'prompt'] });
  }
  expect(read().lines).toEqual(['c', expect.stringContaining(family), 'prompt']);
});

test('the cursor stands where the input wants it, and below everything at the end', async () => {
  const { stage, app, show, settle, read } = openStage(20, 10);
  await show({ printed: ['before'], live: ['one', 'two', 'three'] });
  stage.setCursor({ x: 2, y: 1 });
  await settle();
  expect(read().cursor).toEqual({ row: 2, column: 2 });
  // The stage remembers the wanted position relative to the frame, so one more entry above moves
  // the cursor from row 2 to row 3 without another call.
  await show({ printed: ['before', 'more'], live: ['one', 'two', 'three'] });
  expect(read().cursor).toEqual({ row: 3, column: 2 });
  // The toolkit has to go first, or it could draw again after `close` has erased the frame.
  app.unmount();
  stage.close();
  await settle();
  expect(read()).toEqual({ lines: ['before', 'more'], cursor: { row: 2, column: 0 } });
});

test('a screen that is drawn anew is filled, and the terminal keeps no row twice', async () => {
  const { stage, show, read } = openStage(20, 10);
  const entry = (name: string) => Array.from({ length: 15 }, (_, row) => `${name} ${row}`);
  await show({ printed: [entry('old').join('\n')], live: ['above', 'prompt'] });
  const { lines } = read();
  stage.startRedraw();
  // The empty string takes the place of the entry already printed, so the toolkit writes the old
  // one again. The stage cuts it to what fits on the screen, as its upper rows are in the history
  // already.
  await show({ printed: ['', entry('old').join('\n')], live: ['above', 'prompt'] });
  expect(read().lines).toEqual(lines);
  stage.endRedraw();
  // After `endRedraw` nothing is cut: all 15 new rows must arrive.
  await show({ printed: ['', '', entry('new').join('\n')], live: ['above', 'prompt'] });
  expect(read().lines).toEqual([...entry('old'), ...entry('new'), 'above', 'prompt']);
});

// The redraw must reckon with the 4 rows the frame once had. Reckoning with 1 would leave room for
// 3 more printed rows, which the history already holds.
test('a redraw after the frame has become smaller repeats no row either', async () => {
  const { stage, show, read } = openStage(20, 10);
  const entry = Array.from({ length: 15 }, (_, row) => `row ${row}`).join('\n');
  await show({ printed: [entry], live: ['one', 'two', 'above', 'prompt'] });
  await show({ printed: [entry], live: ['prompt'] });
  const { lines } = read();
  stage.startRedraw();
  await show({ printed: ['', entry], live: ['prompt'] });
  expect(read().lines).toEqual(lines);
});

test.each([false, true])(
  'a terminal that becomes lower and higher again loses no row (cursor placed: %s)',
  async hasCursor => {
    const { stage, show, read, resize } = openStage(20, 20);
    const rows = Array.from({ length: 60 }, (_, row) => `row ${row}`);
    const live = ['above', 'prompt', 'below', 'footer'];
    if (hasCursor) stage.setCursor({ x: 2, y: 1 });
    await show({ printed: [rows.join('\n')], live: ['working', '', ...live] });
    await show({ printed: [rows.join('\n')], live });
    let printed = [rows.join('\n')];
    for (const height of [8, 20, 9, 20, 15, 20]) {
      await resize(20, height);
      stage.startRedraw();
      // The toolkit prints only what it has not printed yet.
      printed = [...printed.map(() => ''), rows.join('\n')];
      await show({ printed, live });
      stage.endRedraw();
      const { lines } = read();
      // A set keeps the first occurrence of each row, so repeated rows pass, while a lost,
      // misplaced or empty one fails.
      expect([...new Set(lines)]).toEqual([...rows, ...live]);
      // Where a higher terminal gets its new rows from is its own affair.
      expect(lines.length).toBeLessThan(rows.length + 40);
    }
  },
);

// At 60 columns each line of 100 wraps into two rows, so the old frame of 4 rows becomes 6 before
// the toolkit draws again. Entries and frame make 64 rows, which leaves 5 for repetition.
test('a narrower terminal loses no row either, however it wraps the frame', async () => {
  const { stage, show, read, resize } = openStage(100, 30);
  const rows = Array.from({ length: 60 }, (_, row) => `row ${row}`);
  const draw = (width: number) => ['', '─'.repeat(width), 'prompt', '─'.repeat(width)];
  stage.setCursor({ x: 2, y: 2 });
  await show({ printed: [rows.join('\n')], live: ['working', '', ...draw(100)] });
  await show({ printed: [rows.join('\n')], live: draw(100) });
  await resize(60, 30);
  await show({ printed: [rows.join('\n')], live: draw(60) });
  stage.startRedraw();
  await show({ printed: ['', rows.join('\n')], live: draw(60) });
  const { lines } = read();
  expect([...new Set(lines)].slice(0, 60)).toEqual(rows);
  expect(lines.length).toBeLessThan(70);
});

test('what the user did in the shell meanwhile outlives the redraw after it', async () => {
  const { stage, show, read, writeAsShell } = openStage(20, 8);
  const printed = Array.from({ length: 10 }, (_, row) => `row ${row}`).join('\n');
  await show({ printed: [printed], live: ['prompt'] });
  stage.eraseNow();
  writeAsShell('$ ls\nnotes.txt\n$ fg\n');
  // Seven line feeds on 8 rows push everything above the cursor into the history. The redraw
  // erases only the visible screen, so without this the shell's output would be lost.
  stage.keepScreen();
  stage.startRedraw();
  await show({ printed: ['', printed], live: ['prompt'] });
  const { lines } = read();
  expect(lines.slice(10, 13)).toEqual(['$ ls', 'notes.txt', '$ fg']);
  expect(lines.slice(-2)).toEqual(['row 9', 'prompt']);
});

// The stage clears the cursor's line before its first output, which removes `hello` but not the
// line above.
test('what was typed before the first frame does not stand in front of it', async () => {
  const { settle, read } = openStage(20, 6, '$ tarn\nhello');
  await settle();
  expect(read().lines).toEqual(['$ tarn', 'prompt']);
});

test('what stood on the terminal before the session outlives a redraw', async () => {
  const { stage, show, read, resize } = openStage(40, 12, '$ git log\n');
  stage.setCursor({ x: 1, y: 1 });
  const printed = ['a'.repeat(30), 'two'];
  const live = ['above', 'prompt', 'below'];
  await show({ printed, live });
  // Both entries are printed again in each round, so the list needs 2 empty strings in front the
  // first time and 4 the second.
  let count = 1;
  for (const columns of [20, 40]) {
    await resize(columns, 12);
    // All printed lines still fit on the screen, so the stage erases only its own rows. At 20
    // columns the 30 letters take two of them, and counting one would leave a row behind.
    expect(stage.startRedraw()).toBe(true);
    // The toolkit prints only what it has not printed yet.
    await show({ printed: [...Array(2 * count++).fill(''), ...printed], live });
    stage.endRedraw();
  }
  expect(read().lines).toEqual(['$ git log', ...printed, ...live]);
});
