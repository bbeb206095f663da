/*
 * Draws the dialog parts in a test view, types raw key sequences into them and checks both the
 * frame and the callbacks. Drawing is asynchronous, so the tests wait for a frame before they
 * judge it; where keys follow each other without a wait, that is part of what is tested. The field
 * cutting and the wizard steps need no view and are called directly.
 */
import type { ReactNode } from 'react';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { showView } from '../../testView.tsx';
import { ConfirmStep } from './ConfirmStep.tsx';
import { DescriptiveRadioButtonSelect } from './DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from './DialogFrame.tsx';
import { DialogTabs } from './DialogTabs.tsx';
import { cutAroundCursor } from './fieldView.ts';
import { describeKeys } from './keyHints.ts';
import { LineField } from './LineField.tsx';
import { SearchList } from './SearchList.tsx';
import type { SearchRow } from './searchRows.ts';
import { WizardSteps } from './wizardSteps.ts';

const UP = '\x1b[A';
const DOWN = '\x1b[B';
const PAGE_DOWN = '\x1b[6~';
const END = '\x1b[F';
const ESCAPE = '\x1b';

/**
 * The tests rely on these places: row 3 is in effect and so chosen first, row 5 is disabled, and
 * the group changes at row 100.
 */
const ROWS = Array.from({ length: 200 }, (_, index): SearchRow<number> => {
  return {
    key: `${index}`,
    value: index,
    label: `model-${index}`,
    description: `The model number ${index}, which is described at a length that no row has room for.`,
    group: index < 100 ? 'Near' : 'Far',
    ...(index === 3 && { isCurrent: true }),
    ...(index === 5 && { disabledReason: 'No key is set.' }),
  };
});

interface ListDialogProps {
  height: number;
  rows?: ReadonlyArray<SearchRow<number>>;
  onSelect?: (value: number) => void;
  onToggle?: (value: number) => void;
  onEscape?: () => void;
}

/**
 * The frame takes its own rows first and tells the list what is left, so the height here is that
 * of the whole dialog.
 */
function ListDialog({ height, rows = ROWS, ...list }: ListDialogProps): ReactNode {
  const hints = describeKeys({ move: true, choose: true, search: true, escape: 'close' });
  return (
    <DialogFrame title="Select Model" width={50} height={height} hints={hints}>
      {room => (
        <SearchList
          width={room.width}
          height={room.rows}
          rows={rows}
          onSelect={() => {}}
          {...list}
        />
      )}
    </DialogFrame>
  );
}

test.each([4, 6, 8, 10, 20])('a long list in %i rows always shows its chosen row', async height => {
  const onSelect = vi.fn();
  const view = showView(<ListDialog height={height} onSelect={onSelect} />, 50);
  await view.see('❯ model-3 ✓');
  // Each step starts where the last one ended: Down on the last row leads round to the first, and
  // Up leads back.
  for (const [keys, row] of [
    [DOWN, 4],
    [END, 199],
    [DOWN, 0],
    [UP, 199],
  ] as const) {
    view.type(keys);
    await view.see(`❯ model-${row}`);
    expect(view.getFrame().split('\n').length).toBeLessThanOrEqual(height);
    expect(view.getFrame()).toContain('Select Model');
  }
  // Page Down on the last row stays there, and Return follows without waiting for a drawing.
  view.type(PAGE_DOWN);
  view.type('\r');
  await vi.waitFor(() => expect(onSelect).toHaveBeenCalledExactlyOnceWith(199));
});

test('a search takes what it has found, in one go, and Escape first takes the search back', async () => {
  const onSelect = vi.fn();
  const onToggle = vi.fn();
  const onEscape = vi.fn();
  const view = showView(<ListDialog height={12} {...{ onSelect, onToggle, onEscape }} />, 50);
  await view.see('❯ model-3');
  // Nothing is searched yet, so this space toggles row 3. The one inside "far 150" finds a query
  // already begun and becomes part of it.
  view.type(' ');
  // Return arrives before the search need have been drawn, so the list must go by its latest state
  // and not by the last drawing.
  for (const key of 'far 150\r') view.type(key);
  await vi.waitFor(() => expect(onSelect).toHaveBeenCalledExactlyOnceWith(150));
  expect(onToggle).toHaveBeenCalledExactlyOnceWith(3);
  await view.see('Search: far 150');
  view.type('x');
  await view.see('Nothing fits the search.');
  view.type('\x7f');
  await view.see('❯ model-150');
  // Clearing the search keeps the found row chosen, now at its place in the full list.
  view.type(ESCAPE);
  await vi.waitFor(() => expect(view.getFrame()).not.toContain('Search:'));
  expect(view.getFrame()).toContain('❯ model-150');
  // Here no row is left to keep, so clearing leads back to the one chosen at the opening.
  view.type('~');
  await view.see('Nothing fits the search.');
  view.type(ESCAPE);
  await view.see('❯ model-3 ✓');
  expect(onEscape).not.toHaveBeenCalled();
  view.type(ESCAPE);
  await vi.waitFor(() => expect(onEscape).toHaveBeenCalledOnce());
});

test('a row that can not be chosen says why, and new rows leave the choice where it was', async () => {
  const onSelect = vi.fn();
  const view = showView(<ListDialog height={12} onSelect={onSelect} />, 50);
  await view.see('❯ model-3');
  view.type(DOWN + DOWN);
  await view.see('No key is set.');
  // Row 5 is disabled, so this Return must add no call; the only one expected at the end is for
  // row 6.
  view.type('\r');
  // Without the first two rows, row 5 moves from index 5 to 3. The list finds it again by its key;
  // by index it would now mark row 7.
  view.update(<ListDialog height={12} onSelect={onSelect} rows={ROWS.slice(2)} />);
  await vi.waitFor(() => expect(view.getFrame()).toContain('❯ model-5'));
  view.type(`${DOWN}\r`);
  await vi.waitFor(() => expect(onSelect.mock.calls).toEqual([[6]]));
});

test('a hostile name stays one row, and obeys nobody', async () => {
  // A line break, the sequence that clears the screen and a character that reverses the direction
  // of writing must all appear as visible escapes.
  const label = 'a\nb\x1b[2J\u202ec';
  const view = showView(
    <ListDialog height={8} rows={[{ key: 'a', value: 1, label, group: 'x\ny' }]} />,
    50,
  );
  await view.see('❯ a\\nb\\u001b[2J\\u202ec');
});

test('in little room only the chosen one of some choices keeps its description', async () => {
  const items = ['one', 'two', 'three'].map(title => {
    return { key: title, value: title, title, description: `It is ${title}.` };
  });
  const show = (maxRows: number) => (
    <DescriptiveRadioButtonSelect items={items} itemGap={1} maxRows={maxRows} onSelect={() => {}} />
  );
  const view = showView(show(8));
  // Three titles, three descriptions and two gaps make exactly 8 rows. In 4 there is room for the
  // titles and one description, without gaps.
  await view.see('It is three.');
  expect(view.getFrame().split('\n')).toHaveLength(8);
  view.update(show(4));
  await vi.waitFor(() => expect(view.getFrame()).not.toContain('It is three.'));
  expect(
    view
      .getFrame()
      .split('\n')
      .map(line => line.trimEnd()),
  ).toEqual(['❯ one', '  It is one.', '  two', '  three']);
  view.update(show(3));
  await view.see('▼ two');
});

test('a secret is typed, pasted and corrected, and never shown', async () => {
  const onChange = vi.fn();
  const onSubmit = vi.fn();
  const field = (error?: string) => (
    <LineField width={30} placeholder="sk-..." isSecret {...{ error, onChange, onSubmit }} />
  );
  const view = showView(field());
  await view.see('sk-...');
  view.type('\x1b[200~key\nwith lines\x1b[201~');
  // Left puts the cursor before the final "s", so Backspace takes the "e" and 13 characters
  // remain, hence the 13 dots below.
  view.type('\x1b[D\x7f');
  view.type('\r');
  await vi.waitFor(() => expect(onSubmit).toHaveBeenCalledExactlyOnceWith('key with lins'));
  expect(onChange).toHaveBeenLastCalledWith('key with lins');
  view.update(field('The key is refused.'));
  await view.see('The key is refused.');
  expect(view.getFrame()).toContain('•'.repeat(13));
  expect(view.getFrame()).not.toContain('lins');
});

// The character at the cursor is paid for first, then what stands before it, then what follows. In
// the last case "語" takes 2 of 5 cells and "本" 2 more, and the one left is too narrow for "日".
test.each([
  ['abcdef', 6, 10, ['abcdef', ' ', '']],
  ['abcdef', 6, 4, ['def', ' ', '']],
  ['abcdef', 0, 4, ['', 'a', 'bcd']],
  ['日本語', 2, 5, ['本', '語', '']],
])('of %s with the cursor at %i, %i cells show its surroundings', (text, cursor, width, shown) => {
  const { before, at, after } = cutAroundCursor(text, cursor, width);
  expect([before, at, after]).toEqual(shown);
});

/**
 * Holds the open tab itself, as a dialog would, so that each key goes on from the last change.
 */
function TabProbe({ width }: { width: number }): ReactNode {
  const tabs = ['Allow', 'Ask', 'Deny', 'Workspace'].map(label => ({ id: label, label }));
  const [active, setActive] = useState('Allow');
  return (
    <DialogTabs
      {...{ tabs, active, width }}
      title="Permissions:"
      hint="(←/→ or tab to cycle)"
      onChange={setActive}
    />
  );
}

test('the open tab is in sight, however narrow the row is', async () => {
  const wide = showView(<TabProbe width={80} />);
  await wide.see('Permissions:  Allow    Ask    Deny    Workspace   (←/→ or tab to cycle)');
  const narrow = showView(<TabProbe width={20} />, 20);
  await narrow.see('Allow');
  expect(narrow.getFrame()).not.toContain('Workspace');
  // Two Tabs and an arrow to the right are three steps, from the first tab to the fourth. One more
  // leads round to the first, and Shift+Tab back again.
  narrow.type('\t\t\x1b[C');
  await narrow.see('Workspace');
  narrow.type('\x1b[C');
  await narrow.see('Allow');
  narrow.type('\x1b[Z');
  await narrow.see('Workspace');
});

test('nothing is deleted by Return alone', async () => {
  const onAnswer = vi.fn();
  const view = showView(
    <ConfirmStep
      {...{ width: 40, height: 4, onAnswer }}
      question={'Delete the session "Old work"? '.repeat(5)}
      yesLabel="Delete the session"
    />,
    40,
  );
  await view.see('❯ 2. No');
  // The mark stands on No at first, so Return alone answers false.
  view.type('\r');
  // The question wraps to five lines and only one fits at a time. Each page is awaited, so the
  // last line has been drawn before 1 is typed for yes.
  for (const line of [2, 3, 4, 5]) {
    view.type(PAGE_DOWN);
    await view.see(`Lines ${line} to ${line} of 5`);
  }
  view.type('1');
  await vi.waitFor(() => expect(onAnswer.mock.calls).toEqual([[false], [true]]));
});

test('a wizard goes back without loss, and leaves out what needs no answer', () => {
  const steps = new WizardSteps(
    ['scope', 'name', 'review'],
    { scope: '', name: '' },
    (step, values) => (step === 'name' ? values.scope !== 'none' : true),
  );
  const step = () => steps.state.get().step;
  // On the first step there is nothing to go back to, and false says so; next does the same on the
  // last step.
  expect(steps.back()).toBe(false);
  steps.next({ scope: 'user' });
  steps.next({ name: 'mine' });
  expect(step()).toBe('review');
  expect(steps.next()).toBe(false);
  steps.back();
  steps.back();
  expect(steps.state.get()).toEqual({ step: 'scope', values: { scope: 'user', name: 'mine' } });
  // With this scope the name needs no answer, so one step leads straight to the review.
  steps.next({ scope: 'none' });
  expect(step()).toBe('review');
});
