import { expect, test } from 'vitest';
import { getMCPServerLastError, summarizeServerError, updateMCPServerStatus } from './mcpStatus.ts';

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

test('the error of a server holds no password of its address', () => {
  updateMCPServerStatus('a', 'disconnected', 'No answer from http://ann:pass@host/mcp?key=1');
  expect(getMCPServerLastError('a')).toBe('No answer from http://host/mcp?key=[redacted]');
});
