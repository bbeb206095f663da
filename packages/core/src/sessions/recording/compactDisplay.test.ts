/*
 * Checks that tool displays, session texts and notification labels shrink to their limits and
 * still show what matters. Several inputs are built from the exported limits, so they sit at a
 * limit or one past it and move with it. Other expectations are worked-out numbers, which must be
 * recalculated when a limit or the wording of a marker changes.
 */
import { expect, test } from 'vitest';
import {
  compactAnsiOutput,
  compactString,
  compactToolResultDisplayForHistory,
  MAX_RETAINED_ANSI_OUTPUT_LINES,
  MAX_RETAINED_FILE_CONTENT_CHARS,
  MAX_RETAINED_FILE_DIFF_CHARS,
  MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS,
} from './compactDisplay.ts';
import { truncateNotificationLabel } from './notificationLabel.ts';
import { sanitizeToolCallResultForRecording, truncateMiddleForSession } from './resultReduction.ts';

const FULL = 'x'.repeat(MAX_RETAINED_TOOL_RESULT_DISPLAY_CHARS);

test('long texts keep both ends and never grow', () => {
  expect(compactString(FULL, 'history')).toBe(FULL);
  const emoji = '😀'.repeat(FULL.length);
  // An emoji takes two UTF-16 units. The leading a shifts the pairs by one, so a head cut at the
  // same offset would split a pair in one of the two texts.
  for (const text of [`begin ${FULL} end`, emoji, `a${emoji}`]) {
    const cut = compactString(text, 'history');
    expect(cut.length).toBeLessThanOrEqual(FULL.length);
    // Half a character would not survive this.
    expect(Buffer.from(cut).toString()).toBe(cut);
    expect([cut.slice(0, 2), cut.slice(-2)]).toEqual([text.slice(0, 2), text.slice(-2)]);
    expect(cut).toContain(`original length: ${text.length}`);
  }
  // The marker alone is longer than five characters, so the text is cut without one.
  expect(compactString(FULL, 'history', 5)).toBe('xxxxx');
  const cut = truncateMiddleForSession('x'.repeat(1_000), 200);
  // The split removes the marker with its line breaks. Of the 119 characters left, the head gets
  // 60 percent rounded up, 71.4 to 72, and the tail 47.
  expect(cut.split(/\n.+\n/).map(part => part.length)).toEqual([72, 47]);
});

test('what is small enough is not copied', () => {
  const diff = { fileDiff: 'd', fileName: 'f', originalContent: null, newContent: 'n' };
  const line = { text: 'x', bold: false, italic: false, underline: false, dim: false };
  const ansiOutput = [[{ ...line, inverse: false, fg: '', bg: '' }]];
  const screen = { type: 'shell_output', ansiOutput, totalLines: 1, totalBytes: 1 };
  const todos = { type: 'todo_list', todos: [{ id: '1', content: 'x', status: 'pending' }] };
  for (const resultDisplay of ['text', diff, screen, todos, undefined]) {
    const result = { resultDisplay };
    // Compares identity: a rebuilt copy with equal content would fail.
    expect(sanitizeToolCallResultForRecording(result)).toBe(result);
  }
});

test('a large diff is replaced as a whole, its texts are cut', () => {
  const resultDisplay = {
    fileName: 'f',
    originalContent: null,
    filePath: '/f',
    fileDiff: 'd'.repeat(MAX_RETAINED_FILE_DIFF_CHARS + 1),
    newContent: 'n'.repeat(MAX_RETAINED_FILE_CONTENT_CHARS + 1),
  };
  const reduced = sanitizeToolCallResultForRecording({ resultDisplay }).resultDisplay;
  expect(reduced).toMatchObject({
    truncatedForSession: true,
    fileDiffTruncated: true,
    filePath: '/f',
    originalContent: null,
    originalContentLength: 0,
    fileDiffLength: 65_537,
  });
  // A diff merely cut to its own limit of 65,536 would already break this bound.
  expect(JSON.stringify(reduced).length).toBeLessThan(MAX_RETAINED_FILE_CONTENT_CHARS + 1_000);
  expect(reduced).toHaveProperty(
    'fileDiff',
    expect.stringMatching(/^--- f\n\+\+\+ f\n@@ -1 \+1 @@\n-/),
  );
});

test('the end of a long output is kept', () => {
  const style = { bold: false, italic: false, underline: false, dim: false, inverse: false };
  const output = Array.from({ length: MAX_RETAINED_ANSI_OUTPUT_LINES + 1 }, (_, at) => [
    { text: `${at}`, ...style, fg: '', bg: '' },
  ]);
  const cut = compactAnsiOutput(output, 'history');
  expect(cut).toHaveLength(MAX_RETAINED_ANSI_OUTPUT_LINES);
  // The marker takes a line too: 1,001 - 1,000 + 1 = 2 lines go, and the one numbered 2 comes
  // next.
  expect(cut[0]?.[0]?.text).toContain(' 2 lines');
  expect(cut[1]?.[0]?.text).toBe('2');
});

test('findings are dropped from the end, long fields are cut', () => {
  const finding = { severity: 'high', file: 'f', summary: 's'.repeat(10_000) };
  const display = { type: 'findings', findings: Array.from({ length: 20 }, () => finding) };
  const cut = compactToolResultDisplayForHistory(display);
  // Each summary is cut to 4,096 first, so a finding counts 20 + 4 + 1 + 4,096 = 4,121. Seven make
  // 28,847; an eighth would pass 32,768.
  expect(cut).toMatchObject({ omittedFindings: 13 });
  expect(JSON.stringify(cut).length).toBeLessThan(FULL.length + 1_000);
});

// Length counts code points, so 80 emoji fit; 81 become 77 and three dots.
test.each([
  ['a\u001b[1m\u202eb\n\tc  d ', 'a[1mb c d'],
  ['😀'.repeat(80), '😀'.repeat(80)],
  ['😀'.repeat(81), `${'😀'.repeat(77)}...`],
])('label %j', (text, label) => {
  expect(truncateNotificationLabel(text)).toBe(label);
});
