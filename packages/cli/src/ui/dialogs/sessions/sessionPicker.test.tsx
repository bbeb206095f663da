/*
 * Tests the session picker from typed keys to drawn frames and callbacks, with sources that live
 * in memory. Most tests type into a view and wait for a text to appear before they go on. Where
 * they type several keys without waiting, they check that input is handled before the next
 * drawing. The table at the end checks how text is cut to a width.
 */
import { expect, test, vi } from 'vitest';
import { truncateText } from '../../../text/truncate.ts';
import { showView } from '../../testView.tsx';
import { SessionPicker } from './SessionPicker.tsx';
import { StandalonePickerScreen } from './StandalonePickerScreen.tsx';
import type { SessionEntry, SessionSource } from './sessionSource.ts';

const SESSIONS: SessionEntry[] = [
  { sessionId: 'a', prompt: 'Fix the login page', gitBranch: 'main', mtime: 1 },
  { sessionId: 'b', prompt: 'x', customTitle: 'Ölwechsel planen', gitBranch: 'main', mtime: 1 },
  { sessionId: 'c', goalObjective: 'All tests pass', gitBranch: 'feature', mtime: 1 },
];

/**
 * The cursor is an index, and the requested size is ignored in favour of pageSize. With the three
 * sessions, the first page ends at 2 and the third session comes with the second page.
 */
function createSource(sessions = SESSIONS, pageSize = 2): SessionSource {
  return {
    listSessions: async ({ cursor = 0 }) => ({
      items: sessions.slice(cursor, cursor + pageSize),
      hasMore: cursor + pageSize < sessions.length,
      nextCursor: cursor + pageSize,
    }),
    loadSession: async () => undefined,
  };
}

test('a part of the title and Return pick a session', async () => {
  const onSelect = vi.fn();
  const onCancel = vi.fn();
  const source = createSource();
  const view = showView(
    <StandalonePickerScreen sessionService={source} onSelect={onSelect} onCancel={onCancel} />,
  );
  // This session is on the second page, so the picker has to go on loading without a key.
  await view.see('All tests pass');
  view.type('TESTSS');
  await view.see('No sessions found.');
  view.type('\x7f');
  await view.see('Search: TESTS');
  await view.see('All tests pass');
  // The second Return arrives at once and must not report a second choice.
  view.type('\r');
  view.type('\r');
  await vi.waitFor(() => expect(onSelect.mock.calls).toEqual([['c']]));
  expect(onCancel).not.toHaveBeenCalled();
});

test('a search through thousands of sessions takes few pages', async () => {
  const sessions = Array.from({ length: 3000 }, (_, n) => ({
    sessionId: `${n}`,
    prompt: `Task ${n}`,
    mtime: 1,
  }));
  const listSessions = vi.fn(async ({ size, cursor = 0 }: { size: number; cursor?: number }) => ({
    items: sessions.slice(cursor, cursor + size),
    hasMore: cursor + size < sessions.length,
    nextCursor: cursor + size,
  }));
  const source: SessionSource = { listSessions, loadSession: async () => undefined };
  const view = showView(
    <SessionPicker sessionService={source} onSelect={() => {}} onCancel={() => {}} />,
  );
  await view.see('Task 0');
  view.type('2999');
  await view.see('Task 2999');
  // Pages grow with what is loaded: 20, 20, 40, 80, 160, 320, then 500 each, which passes 3000
  // with the eleventh. Pages of 20 alone would take 150.
  expect(listSessions.mock.calls.length).toBeLessThan(20);
});

test('what scripts have asked does not bury the rest, and can be searched for', async () => {
  const oneOff = (sessionId: string, more = {}): SessionEntry => ({
    sessionId,
    prompt: `Script ${sessionId}`,
    sourceType: 'one_off',
    mtime: 1,
    ...more,
  });
  // Two one-off runs stand in front, so the first selected row shows whether they are held back.
  // The last one has a title and therefore counts as an ordinary session.
  const sessions = [oneOff('1'), oneOff('2'), ...SESSIONS, oneOff('3', { customTitle: 'Went on' })];
  const show = (shown: SessionEntry[]) =>
    showView(
      <SessionPicker
        sessionService={createSource(shown)}
        onSelect={() => {}}
        onCancel={() => {}}
      />,
    );
  const view = show(sessions);
  await view.see('❯ Fix the login page');
  await view.see('Went on');
  expect(view.getFrame()).not.toContain('Script');
  view.type('script 2');
  await view.see('Script 2');
  // Who has nothing else gets them.
  await show([oneOff('4')]).see('❯ Script 4');
});

test('arrow keys move, Escape first ends the search', async () => {
  const onSelect = vi.fn();
  const onCancel = vi.fn();
  const view = showView(
    <SessionPicker
      sessionService={createSource()}
      initialSessions={SESSIONS}
      currentBranch="feature"
      onSelect={onSelect}
      onCancel={onCancel}
    />,
  );
  await view.see('❯ Fix the login page');
  view.type('\x1b[B');
  await view.see('❯ Ölwechsel planen');
  view.type('\r');
  await vi.waitFor(() => expect(onSelect).toHaveBeenCalledWith('b'));
  // Before anything of it was drawn.
  view.type('\x1b[A');
  // Only the first session contains this word. Return has to use the query as typed so far, not
  // the one last drawn.
  view.type('page');
  view.type('\r');
  await vi.waitFor(() => expect(onSelect).toHaveBeenLastCalledWith('a'));
  view.type('\x1b');
  await view.see('❯ Fix the login page');
  // This is Ctrl+B, which limits the list to the current branch. Only the third session is on it.
  view.type('\x02');
  await view.see('❯ All tests pass');
  // Two sessions on the other branch contain an x, so an empty result shows that the search keeps
  // to the branch.
  view.type('x');
  await view.see('No sessions found.');
  view.type('\x1b');
  await view.see('❯ All tests pass');
  expect(onCancel).not.toHaveBeenCalled();
  // The search is empty by now, so this Escape leaves the picker.
  view.type('\x1b');
  await vi.waitFor(() => expect(onCancel).toHaveBeenCalledOnce());
});

// The dots take three cells: "a long " and the dots make 10. A Chinese character takes two, so two
// of them and the dots make 7, and a third would exceed 8. At width 2 the dots have no room and
// are left out.
test.each([
  ['first line\nsecond', 20, 'first line'],
  ['a long first line', 10, 'a long ...'],
  ['a long first line', 2, 'a '],
  ['中文中文中文', 8, '中文...'],
  ['x', 0, ''],
])('"%s" in %i cells', (text, width, cut) => {
  expect(truncateText(text, width)).toBe(cut);
});
