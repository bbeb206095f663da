import { expect, test } from 'vitest';
import { buildCurrent, resolveApprovalMode, sanitizeProviderWarning } from './providerStatus.ts';

test.each([
  ['AUTO_EDIT', 'auto-edit'],
  ['AutoEdit', 'auto-edit'],
  [' plan ', 'plan'],
  ['sometimes', 'auto'],
  ['', 'auto'],
  [5, 'auto'],
])('the approval mode %j reads as %s', (approvalMode, expected) => {
  const settings = { tools: { approvalMode } };
  expect(resolveApprovalMode(JSON.parse(JSON.stringify(settings)))).toBe(expected);
});

test('the current provider holds what has a value', () => {
  expect(buildCurrent(undefined, '', 'https://u:p@host/v1')).toEqual({
    baseUrl: 'https://host/v1',
  });
  expect(buildCurrent(undefined, '')).toBeUndefined();
});

test.each([
  ['//u:pa@ss@host', '//host'],
  [
    'both https://u:p@a.example/x and http://k@b.example failed',
    'both https://a.example/x and http://b.example failed',
  ],
  ['https://u:p@host\r\nask me@example.com', 'https://host\r\nask me@example.com'],
  ['https://host/a is down, ask me@example.com', 'https://host/a is down, ask me@example.com'],
  ['https://u:p/w@host failed', 'https://host failed'],
  ['see https://host/users/me@example.com', 'see https://host/users/me@example.com'],
  ['no address at all', 'no address at all'],
])('%j is shown as %j', (warning, expected) => {
  expect(sanitizeProviderWarning(warning)).toBe(expected);
});
