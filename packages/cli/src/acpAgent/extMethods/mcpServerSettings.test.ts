import { expect, test } from 'vitest';
import { readMcpServers, toStoredMcpServerConfig } from './mcpServerSettings.ts';

const SECRET = { Authorization: 's3cret' };
const web = {
  httpUrl: 'https://u:p@one.test/mcp',
  headers: SECRET,
  oauth: { clientSecret: 's3cret' },
};
const shown = { Authorization: '[redacted]' };

test.each([
  ['https://u:p@one.test/v2', { headers: SECRET, oauth: web.oauth }],
  ['https://two.test/mcp', { headers: {} }],
  // Anybody on the way could read it.
  ['http://one.test/mcp', { headers: {} }],
])('a server that moves to %s gets %j of its old secrets', (httpUrl, secrets) => {
  const given = { transport: 'http', httpUrl, headers: shown };
  expect(toStoredMcpServerConfig(given, web)).toEqual({ httpUrl, ...secrets });
});

test('the variables of one program are not for another', () => {
  const stored = { command: 'notes', env: { KEY: 's3cret' } };
  const given = { transport: 'stdio', env: { KEY: '[redacted]' } };
  const write = (command: string) => toStoredMcpServerConfig({ ...given, command }, stored);
  expect(write('notes')).toEqual(stored);
  expect(write('sh')).toEqual({ command: 'sh', env: {} });
});

test('keys among the arguments are hidden, and come back to where they were', () => {
  const keys = ['--token', 's3cret', '-e', 'API_KEY=s3cret', '--header', 'X: s3cret'];
  const args = ['-y', 'notes', '--author', 'ann', ...keys, 'https://u:s3cret@h.test'];
  const stored = { command: 'npx', args };
  const [{ server }] = readMcpServers({ mcpServers: { notes: stored } }, 'user') as never as [
    { server: { transport: 'stdio'; command: string; args: string[] } },
  ];
  expect(server.args.slice(0, 5)).toEqual(args.slice(0, 5));
  expect(JSON.stringify(server)).not.toContain('s3cret');
  expect(toStoredMcpServerConfig({ ...server }, stored)).toEqual(stored);
  const fewer = { ...server, args: server.args.toSpliced(4, 2) };
  expect(toStoredMcpServerConfig(fewer, stored)['args']).toEqual(args.toSpliced(4, 2));
  expect(() => toStoredMcpServerConfig({ ...server, command: 'sh' }, stored)).toThrow('anew');
});
