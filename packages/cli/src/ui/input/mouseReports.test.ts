/*
 * Checks how terminal input becomes mouse events in both report forms, and how much of a chunk's
 * end may belong to a paste marker that was cut. The expected names and modifiers follow from
 * single bits of the button code.
 */
import { expect, test } from 'vitest';
import { getEventName, parseSGRMouseEvent, parseX11MouseEvent } from './mouseReports.ts';
import { partialMarkerTailLength } from './pasteBuffer.ts';

const PLAIN = { shift: false, meta: false, ctrl: false };

// Code 20 is 16 + 4, so Ctrl and Shift with the left button. Code 70 has the wheel bit 64 and
// Shift, and its even value means up.
test.each([
  ['\x1b[<0;10;5M', { ...PLAIN, name: 'left-press', col: 10, row: 5 }],
  ['\x1b[<0;10;5m', { ...PLAIN, name: 'left-release', col: 10, row: 5 }],
  ['\x1b[<20;1;1Mrest', { ...PLAIN, name: 'left-press', ctrl: true, shift: true }],
  ['\x1b[<70;1;1M', { ...PLAIN, name: 'scroll-up', shift: true }],
])('%j', (text, event) => {
  const report = parseSGRMouseEvent(text);
  expect(report?.event).toMatchObject(event);
  expect(report?.length).toBe(text.replace('rest', '').length);
});

test.each(['x\x1b[<0;1;1M', '\x1b[<0;1', '\x1b[<3;1;1M'])('%j is no event', text => {
  expect(parseSGRMouseEvent(text)).toBeUndefined();
});

test.each([
  [64, 'scroll-up'],
  [65, 'scroll-down'],
  [66, 'scroll-left'],
  [67, 'scroll-right'],
  [71, 'scroll-down'],
  [96, 'scroll-up'],
  [35, 'move'],
  [2, 'right-press'],
  [3, undefined],
])('button code %i is %s', (code, name) => {
  expect(getEventName(code, false)).toBe(name);
});

test('the older form counts from 33', () => {
  // The bytes after `M` are 34, 42 and 37; less 32 each they give button 2, column 10 and row 5.
  const report = parseX11MouseEvent(Buffer.from('\x1b[M"*%'));
  expect(report?.event).toMatchObject({ name: 'right-press', col: 10, row: 5 });
});

test.each([
  ['abc\x1b[2', 3],
  ['abc\x1b', 0],
  ['\x1b[200~', 0],
  ['\x1b[200', 5],
])('%j ends with %i bytes of a marker', (text, length) => {
  expect(partialMarkerTailLength(Buffer.from(text), Buffer.from('\x1b[200~'))).toBe(length);
});
