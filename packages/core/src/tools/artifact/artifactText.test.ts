/*
 * Checks the text rules for artifacts and, in the last table, which paths count as leading away
 * from the machine. Most rows pair a value with the exact message expected, where `undefined`
 * means that it passes, so a change of wording fails here too.
 */
import { expect, test } from 'vitest';
import {
  hasControlCharacter,
  hasUnsafeDisplayPayload,
  validateManagedId,
  validateMetadata,
  validateString,
} from './artifactText.ts';
import { isRedirectorRoutedPath } from './redirectorPaths.ts';

// The limit passed in is 10, so eleven letters are one too many. The pairs with equal values show
// that the field name picks the rules: a line break is fine in a description, and markup is looked
// for in a title but not in a path.
test.each([
  ['title', undefined, true, 'Missing or empty "title"'],
  ['title', '  ', false, undefined],
  ['title', 'a'.repeat(11), true, '"title" exceeds 10 characters'],
  ['title', 'a\nb', true, '"title" contains control characters'],
  ['description', 'a\nb', true, undefined],
  ['title', '<b>x</b>', true, '"title" contains unsafe markup'],
  ['path', '<b>x</b>', true, undefined],
])('checks %s %j', (field, value, required, message) => {
  expect(validateString(value, field, 10, required)).toBe(message);
});

test.each([
  ['a'.repeat(200), undefined],
  ['a'.repeat(201), '"managedId" exceeds 200 characters'],
  ['', 'Missing or empty "managedId"'],
  ['a..b', '"managedId" must be an opaque managed resource id'],
  ['C:\\x', '"managedId" must be an opaque managed resource id'],
  ['a/b', '"managedId" must be an opaque managed resource id'],
])('checks the managed id %j', (id, message) => {
  expect(validateManagedId(id)).toBe(message);
});

// The size is that of the JSON text. `{"a":""}` alone takes 8 bytes, so 4096 - 8 letters fill the
// limit exactly and one more exceeds it.
test.each([
  [undefined, undefined],
  [{ a: null, b: 'x', c: 1, d: true }, undefined],
  [{ a: 'x'.repeat(4096 - 8) }, undefined],
  [{ a: 'x'.repeat(4096 - 7) }, '"metadata" must be 4096 bytes or fewer'],
  [null, '"metadata" must be an object'],
  [[], '"metadata" must be an object'],
  [{ '': {} }, '"metadata" keys must not be empty'],
  [{ ['k'.repeat(121)]: 1 }, '"metadata" keys must be 120 characters or fewer'],
  [{ 'a\n': 1 }, '"metadata" keys contain unsafe content'],
  [{ a: {} }, '"metadata" values must be primitive'],
  [{ a: Number.NaN }, '"metadata" numbers must be finite'],
  [{ a: 'x\ny' }, '"metadata" string values contain unsafe content'],
])('checks metadata (%#)', (metadata, message) => {
  expect(validateMetadata(metadata)).toBe(message);
});

// `3 < 4` passes because a blank follows the bracket. The last row passes because only `data:`
// with `text/html` is refused, not images.
test.each([
  ['Report for 3 < 4 & more', false],
  ['<img src=x', true],
  ['</p>', true],
  ['x" onerror = "y', true],
  ['java\tscript:alert(1)', true],
  ['&#106;avascript&colon;x', true],
  ['&lt;script', true],
  ['DATA: text/html,x', true],
  ['image: data:image/png', false],
])('tells markup from text: %j', (text, isUnsafe) => {
  expect(hasUnsafeDisplayPayload(text)).toBe(isUnsafe);
});

// The first name holds a character that reverses the direction of writing. The tab passes only
// because the second argument allows it.
test('sees characters that nobody else sees', () => {
  expect(hasControlCharacter('file\u202egnp.exe')).toBe(true);
  expect(hasControlCharacter('a\tb', true)).toBe(false);
  expect(hasControlCharacter('é 漢 \u{1f600}')).toBe(false);
});

// The platform can decide: `//server/share/a` leads away on Windows but is an ordinary path on
// Linux. A device prefix alone doesn't decide, since one before `C:` stays local and one before
// `UNC` does not.
test.each([
  ['\\\\server\\share\\a', 'linux', true],
  ['//server/share/a', 'linux', false],
  ['//server/share/a', 'win32', true],
  ['\\\\server', 'win32', true],
  ['\\\\.\\pipe\\x', 'win32', true],
  ['\\\\?\\C:\\a', 'win32', false],
  ['\\\\?\\UNC\\server\\share', 'win32', true],
  ['\\\\?\\Volume{1}\\a', 'win32', true],
  ['\\??\\UNC\\server\\share', 'win32', true],
  ['C:\\a', 'win32', false],
  ['/home/a', 'linux', false],
  ['/Device/Mup/server', 'linux', true],
] as const)('whether %s leads away on %s', (target, platform, isAway) => {
  expect(isRedirectorRoutedPath(target, platform)).toBe(isAway);
});
