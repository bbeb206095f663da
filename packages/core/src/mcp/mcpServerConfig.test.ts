/*
 * Checks the wildcard matching of server names, and which values pass as a map from names to
 * servers.
 */
import { expect, test } from 'vitest';
import { matchesServerPattern, validateMcpServerConfig } from './mcpServerConfig.ts';

// For "aab" and "*ab" the star first takes nothing, fails at the second "a", then takes one
// character and matches.
test.each([
  ['', '*', true],
  ['', '', true],
  ['x', '', false],
  ['git', 'git*', true],
  ['github', 'git*', true],
  ['my-git', 'git*', false],
  ['db1', 'db?', true],
  ['db12', 'db?', false],
  ['db', 'db?', false],
  ['xaybzc', '*a*b*c', true],
  ['xbyazc', '*a*b*c', false],
  ['aab', '*ab', true],
  ['Git', 'git', false],
  ['a*b', 'a.b', false],
])('%j matches %j: %s', (name, pattern, expected) => {
  expect(matchesServerPattern(name, pattern)).toBe(expected);
});

test('a pattern full of stars does not explode', () => {
  // Only the last star is ever retried, so the work stays within about name length times pattern
  // length.
  expect(matchesServerPattern('a'.repeat(2_000), `${'*a'.repeat(500)}*b`)).toBe(false);
});

// A bare server fails because its "command" entry is text, not a record.
test.each([
  [{ files: { command: 'files', args: ['--root', '.'] }, web: { httpUrl: 'https://h/mcp' } }, true],
  [{ hosted: { type: 'sdk' } }, true],
  [{}, true],
  [{ command: 'files' }, false],
  [{ servers: { files: { command: 'files' } } }, false],
  [{ files: { command: 'files', args: '--root' } }, false],
  [[{ command: 'files' }], false],
  [null, false],
])('%j maps names to servers: %s', (value, expected) => {
  expect(validateMcpServerConfig(value)).toBe(expected);
});
