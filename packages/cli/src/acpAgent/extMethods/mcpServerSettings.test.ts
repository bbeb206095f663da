import { expect, test } from 'vitest';
import { toStoredMcpServerConfig } from './mcpServerSettings.ts';

const SECRET = { Authorization: 's3cret' };
const web = { httpUrl: 'https://u:p@one.test/mcp', headers: SECRET, oauth: { clientId: 'me' } };
const shown = { Authorization: '[redacted]' };

test.each([
  ['https://u:p@one.test/v2', SECRET],
  ['https://two.test/mcp', {}],
  // Anybody on the way could read it.
  ['http://one.test/mcp', {}],
])('a server that moves to %s gets %j of its old secrets', (httpUrl, headers) => {
  const given = { transport: 'http', httpUrl, headers: shown };
  expect(toStoredMcpServerConfig(given, web)).toEqual({
    httpUrl,
    headers,
    oauth: { clientId: 'me' },
  });
});

test('the variables of one program are not for another', () => {
  const stored = { command: 'notes', env: { KEY: 's3cret' } };
  const given = { transport: 'stdio', env: { KEY: '[redacted]' } };
  const write = (command: string) => toStoredMcpServerConfig({ ...given, command }, stored);
  expect(write('notes')).toEqual(stored);
  expect(write('sh')).toEqual({ command: 'sh', env: {} });
});
