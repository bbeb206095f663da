import { expect, test } from 'vitest';
import { summarizeServerError } from './mcpStatus.ts';

test.each([
  ['Connection closed', 'Connection closed'],
  ['Connection closed\nSet DATABASE_URL first', 'Connection closed: Set DATABASE_URL first'],
  [
    "Connection closed\nnode:internal/modules:1\n  throw err;\n  ^\n\nError: Cannot find module 'x'\n    at a.js:1\n\nNode.js v20.1.0",
    "Connection closed: Error: Cannot find module 'x'",
  ],
])('%j in one line', (text, expected) => {
  expect(summarizeServerError(text)).toBe(expected);
});
