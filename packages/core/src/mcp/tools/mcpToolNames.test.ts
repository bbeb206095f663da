import { expect, test } from 'vitest';
import { getMcpToolName, normalizeMcpToolName } from './mcpToolNames.ts';

test('a plain name stays as it is', () => {
  expect(getMcpToolName('git-hub', 'issue_list')).toBe('mcp__git-hub__issue_list');
});

test('no two tools share a name, and each is one that providers accept', () => {
  const long = 'x'.repeat(70);
  const tools = [
    ['a_b', 'c'],
    ['a.b', 'c'],
    ['a b', 'c'],
    ['a', 'b_c'],
    ['a', 'b__c'],
    ['a__b', 'c'],
    ['a_', 'b'],
    ['a', '_b'],
    ['s', 'd.e'],
    ['s', 'd_e'],
    ['ß', 't'],
    ['ö', 't'],
    [long, 't'],
    [`${long}y`, 't'],
    ['s', long],
    ['s', `${long}y`],
    [long, `${long}y`],
  ] as const;
  const names = tools.map(([server, tool]) => getMcpToolName(server, tool));
  // Somebody may choose a name to get that of another server.
  names.push(getMcpToolName(getMcpToolName('a.b', 'c').split('__')[1] ?? '', 'c'));
  expect(new Set(names).size).toBe(names.length);
  for (const name of names) expect(name).toMatch(/^mcp__[\w-]{1,59}$/);
});

test('settings may name a tool as its server does, or as it is registered', () => {
  const name = getMcpToolName('my.files', 'read.all');
  expect([' mcp__my.files__read.all ', name].map(normalizeMcpToolName)).toEqual([name, name]);
});
