/*
 * Checks the texts of the editor status: one line for each connection state, and the list of open
 * files when connected.
 */
import { expect, test } from 'vitest';
import { getIdeStatusMessage, getIdeStatusMessageWithFiles } from './ideCommand.ts';

test.each([
  [{ status: 'connected' }, '✓ Connected to Test Editor'],
  [{ status: 'connecting' }, '◐ Connecting...'],
  [{ status: 'disconnected' }, '✗ Disconnected'],
  [{ status: 'disconnected', details: 'Gone.' }, '✗ Disconnected: Gone.'],
] as const)('%o: %s', (state, content) => {
  expect(getIdeStatusMessage(state, 'Test Editor').content).toBe(content);
});

test('files of one name are told apart by their folders', () => {
  // Two files share a base name and one does not, so both forms of a line are covered.
  const openFiles = [
    { path: '/docs/a/readme.md', isActive: true },
    { path: '/docs/b/readme.md' },
    { path: '/main.ts' },
  ];
  const context = { workspaceState: { openFiles } };
  const { content } = getIdeStatusMessageWithFiles({ status: 'connected' }, 'X', context);
  // The first seven lines end with the blank one before the closing note, whose wording is thus
  // left out of the comparison.
  expect(content.split('\n').slice(0, 7)).toEqual([
    '✓ Connected to X',
    '',
    'Open files:',
    '  - readme.md (/a) (active)',
    '  - readme.md (/b)',
    '  - main.ts',
    '',
  ]);
});
