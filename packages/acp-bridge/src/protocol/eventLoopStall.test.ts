/*
 * Feeds a formatted line, set between others, to the pattern; 1234.5 is read back as 1235.
 */
import { expect, test } from 'vitest';
import { EVENT_LOOP_STALL_PATTERN, formatEventLoopStall } from './eventLoopStall.ts';

test('the reader of the log finds the line that the agent writes', () => {
  const log = `other\n${formatEventLoopStall(1234.5)}\nmore`;
  expect(EVENT_LOOP_STALL_PATTERN.exec(log)?.[1]).toBe('1235');
});
