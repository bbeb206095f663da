/*
 * Runs dropNestedWorkspacesPreservingPrimary on lists of folders: a first one stays even when a
 * later one contains it, and repeated ones count once.
 */
import { expect, test } from 'vitest';
import { dropNestedWorkspacesPreservingPrimary } from './ideWorkspaceRoots.ts';

test.each([
  [[], []],
  [
    ['/w', '/w/sub', '/x', '/x/y', '/'],
    ['/w', '/x'],
  ],
  [
    ['/w', '/x', '/x/', '/x'],
    ['/w', '/x'],
  ],
  [
    ['/w/sub', '/w', '/wide'],
    ['/w/sub', '/wide'],
  ],
])('%j: %j', (paths, expected) => {
  expect(
    dropNestedWorkspacesPreservingPrimary(paths).map(path => path.replace(/(.)\/$/, '$1')),
  ).toEqual(expected);
});
