/*
 * Checks the naming rules on tables of inputs and expected results. The functions are pure, so no
 * files or fixtures are needed. The rules are also tested together: a name that was given an
 * ending must still pass the check for usable names.
 */
import { expect, test } from 'vitest';
import {
  deduplicatedName,
  isTextAttachment,
  nameForType,
  SESSION_ATTACHMENT_MAX_NAME_BYTES,
  safeAttachmentName,
  typeOfAttachment,
} from './attachmentNames.ts';

// "ö" takes two bytes, so 101 of them make 202 bytes and break the limit of 200, though they are
// only 101 characters. "console.txt" passes because a device name counts only before a dot or the
// end.
test.each([
  ['a/b\\c.txt', 'c.txt'],
  ['  notes.md ', 'notes.md'],
  ['console.txt', 'console.txt'],
  ['🦊.png', '🦊.png'],
  ['CON', undefined],
  ['con.txt', undefined],
  ['lpt9.log', undefined],
  ['name.', undefined],
  ['..', undefined],
  ['a:b', undefined],
  ['\ud83e.png', undefined],
  ['x\n.png', undefined],
  ['ö'.repeat(101), undefined],
])('the name %j becomes %j', (given, name) => {
  expect(safeAttachmentName(given)).toBe(name);
});

test.each([
  ['report.pdf', 0, 'report.pdf'],
  ['report.pdf', 2, 'report (2).pdf'],
  ['.bashrc', 1, '.bashrc (1)'],
])('%s with the number %d is %s', (name, count, expected) => {
  expect(deduplicatedName(name, count)).toBe(expected);
});

test('a long name keeps its ending and loses whole characters', () => {
  // Exactly 200 bytes: 98 × 2 + 4. The 4 bytes of " (3)" cost two whole "ö", so 96 remain.
  const name = deduplicatedName(`${'ö'.repeat(98)}.png`, 3);
  expect(name).toMatch(/^ö+ \(3\)\.png$/);
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(SESSION_ATTACHMENT_MAX_NAME_BYTES);
});

test.each([
  ['shot', 'image/png', 'shot.png'],
  ['photo.JPEG', 'image/jpg', 'photo.JPEG'],
  ['fox.txt', 'image/png', 'fox.txt.png'],
  ['main.rs', 'application/octet-stream', 'main.rs'],
])('%s of the type %s is kept as %s', (given, mimeType, name) => {
  expect(nameForType(given, mimeType)).toBe(name);
  expect(safeAttachmentName(name)).toBe(name);
});

test.each([
  ['<svg/>', 'image/svg+xml', true],
  ['fn main() {}', 'application/octet-stream', true],
  ['\0', 'application/octet-stream', false],
  ['%PDF-', 'application/pdf', false],
])('whether %j of the type %s is a text', (content, mimeType, expected) => {
  expect(isTextAttachment(Buffer.from(content), mimeType)).toBe(expected);
  expect(typeOfAttachment('x')).toBe('application/octet-stream');
});
