import { expect, test } from 'vitest';
import { formatServerCommand, groupServersBySource } from './mcpServerList.ts';

test.each([
  [{ command: 'serve', args: ['-a', 'b'] }, 'serve -a b (stdio)'],
  [{ command: 'serve' }, 'serve  (stdio)'],
  [{ command: 'serve', httpUrl: 'https://a.example' }, 'https://a.example (http)'],
  [{ url: 'https://a.example' }, 'https://a.example (sse)'],
  [{}, 'Unknown'],
])('%j', (config, line) => {
  expect(formatServerCommand({ source: 'user', config })).toBe(line);
});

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
