/*
 * Checks which code is read from an error, which status it leads to, and how the error looks as
 * JSON.
 */
import { expect, test } from 'vitest';
import { extractErrorCode, toExitStatus } from './errorExits.ts';
import { JsonFormatter } from './jsonFormatter.ts';

// Columns are the error, its code and the exit status. 0, 256 and 401 lie outside 1 to 255, so
// they end as 1.
test.each([
  [{ exitCode: 3, code: 'EPIPE' }, 3, 3],
  [{ code: 0 }, 0, 1],
  [{ status: 401 }, 401, 1],
  [{ code: 256 }, 256, 1],
  [{ code: 'ENOENT' }, 'ENOENT', 1],
  ['lost', 1, 1],
])('%j ends the process as a failure', (error, code, status) => {
  expect(extractErrorCode(error)).toBe(code);
  expect(toExitStatus(code)).toBe(status);
});

test('the error document has a code only when there is one, and no escape sequences', () => {
  const format = (code: number) => JSON.parse(new JsonFormatter().formatError(error, code)).error;
  const error = new TypeError('\x1b[31mred\x1b[0m');
  expect(format(0)).toEqual({ type: 'TypeError', message: 'red' });
  expect(format(7)).toEqual({ type: 'TypeError', message: 'red', code: 7 });
});
