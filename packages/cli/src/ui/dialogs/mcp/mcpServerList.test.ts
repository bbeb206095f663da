/*
 * Checks that groups follow the fixed order and not that of the input, that servers keep their
 * order within a group, and that the unlisted source `x` gets no group.
 */
import { expect, test } from 'vitest';
import { groupServersBySource } from './mcpServerList.ts';

test('servers are grouped in a fixed order', () => {
  const server = (source: string, command: string) => ({ source, config: { command } });
  const servers = [
    server('system', 'a'),
    server('user', 'b'),
    server('x', 'c'),
    server('user', 'd'),
  ];
  const groups = groupServersBySource(servers);
  expect(
    groups.map(group => [group.displayName, ...group.servers.map(it => it.config.command)]),
  ).toEqual([
    ['User MCPs', 'b', 'd'],
    ['System Settings', 'a'],
  ]);
});
