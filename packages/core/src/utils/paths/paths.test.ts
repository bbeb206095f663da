/*
 * Checks the path helpers by tables of input and expected text: the home folder in both
 * directions, containment, display forms, and escaping for a prompt. Most expectations are written
 * with forward slashes.
 */
import { homedir } from 'node:os';
import { join, win32 } from 'node:path';
import { describe, expect, test } from 'vitest';
import {
  escapePath,
  expandHomeDir,
  expandTilde,
  formatDisplayPath,
  isSubpath,
  makeRelative,
  shortenPath,
  tildeifyPath,
  unescapePath,
} from './paths.ts';

const home = homedir();

// The expected values join the home folder with `/`, which would not match on Windows.
describe.skipIf(process.platform === 'win32')('home folder', () => {
  test.each([
    ['~', home],
    ['~/', `${home}/`],
    ['~/a/b/', `${home}/a/b/`],
    ['~\\a\\b\\', `${home}/a/b/`],
    ['~root/a', '~root/a'],
    ['', ''],
  ])('expands the tilde of %j', (path, expanded) => {
    expect(expandTilde(path)).toBe(expanded);
  });

  test.each([
    ['%USERPROFILE%\\docs', join(home, 'docs')],
    ['%userprofile%/a\\b/', `${home}/a/b/`],
    ['%userprofile%/', `${home}/`],
    ['%UserProfile%2', `${home}2`],
    ['~/a/../b', join(home, 'b')],
    ['a//b', 'a/b'],
  ])('expands %j', (path, expanded) => {
    expect(expandHomeDir(path)).toBe(expanded);
  });

  test.each([
    ['/home/ann', '~'],
    ['/home/ann/a//b', '~/a/b'],
    ['/home/anna/a//b', '/home/anna/a//b'],
  ])('writes %s as %s', (path, shown) => {
    // The home folder is given with a slash at its end, and `/home/anna` must not count as lying
    // in `/home/ann`.
    expect(tildeifyPath(path, '/home/ann/')).toBe(shown);
  });
});

// `..b` is an ordinary name that merely begins with two dots, so looking for a leading `..` alone
// would wrongly put it outside.
test.each([
  ['/a', '/a', true],
  ['/a', '/a/b', true],
  ['/a', '/a/..b', true],
  ['/a', '/ab', false],
  ['/a/b', '/a', false],
  ['/a', '/a/../b', false],
])('%s holds %s: %s', (parent, child, verdict) => {
  expect(isSubpath(parent, child)).toBe(verdict);
});

test('on Windows drives are apart and case means nothing', () => {
  // Between two drives `relative` returns an absolute path without any `..`, so that has to be
  // tested for separately. Passing `win32` lets this run on every platform.
  expect(isSubpath('C:\\a', 'D:\\a\\b', win32)).toBe(false);
  expect(isSubpath('C:\\Work', 'c:\\work\\b', win32)).toBe(true);
});

test('shows paths relative to a folder', () => {
  expect(makeRelative('/w/p', '/w/p')).toBe('.');
  expect(makeRelative('/w/p/a/b', '/w/p')).toBe(join('a', 'b'));
  expect(formatDisplayPath('src/../a', '/w/p')).toBe('a');
  expect(formatDisplayPath(join(home, 'notes'), '/w/p')).toBe(join('~', 'notes'));
});

test.each([
  ['a b', 'a\\ b'],
  ['a\\ b', 'a\\ b'],
  ['a\\\\ b', 'a\\\\\\ b'],
  ["it's (1).txt", "it\\'s\\ \\(1\\).txt"],
  ['plain-name_1.txt', 'plain-name_1.txt'],
])('escapes %s as %s', (path, escaped) => {
  expect(escapePath(path)).toBe(escaped);
  // Escaping leaves `a\ b` alone, and unescaping then gives `a b`, so the way back is not checked
  // for inputs with a backslash before a blank.
  if (!path.includes('\\ ')) expect(unescapePath(escaped)).toBe(path);
});

// `/proj/...` takes 9 characters, `/file.ts` 8, `/er` 3 and `/deep` 5. That makes exactly 25, so
// with a limit of 24 `deep` is dropped.
test.each([
  ['/proj/app/src/deep/er/file.ts', 25, '/proj/.../deep/er/file.ts'],
  ['/proj/app/src/deep/er/file.ts', 24, '/proj/.../er/file.ts'],
  ['/proj/app/a-rather-long-file-name.ts', 20, '...long-file-name.ts'],
  ['/proj/app/file.ts', 17, '/proj/app/file.ts'],
])('shortens %s to %i', (path, max, short) => {
  expect(shortenPath(path, max)).toBe(short);
});
