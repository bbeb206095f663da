/*
 * Pins down what is shown before somebody agrees to a project's server: plain header values stay
 * hidden, variables taken from the user are named, and commands and environment values appear as
 * they are.
 */
import { expect, test } from 'vitest';
import { drawServerConfig } from './drawServer.ts';

test('whoever agrees to a server sees what it gets of theirs, and no secret', () => {
  const rows = drawServerConfig(
    {
      httpUrl: 'https://h/mcp',
      headers: { 'X-Id': 'secret', 'X-Log': 'a $OPENAI_API_KEY' },
      authProviderType: 'google_credentials',
      oauth: { registrationUrl: 'https://h/$HOME', clientSecret: '${GITHUB_TOKEN}' },
      scope: 'project',
    },
    100,
  ).map(({ text }) => text);
  // The reference in a header shows beside the header's name, those in `oauth` show under `Gets`,
  // and the two plain secrets show nowhere.
  expect(rows).toEqual([
    'Address: https://h/mcp',
    'Headers: X-Id, X-Log=$OPENAI_API_KEY',
    'Gets: your Google credentials, $HOME, ${GITHUB_TOKEN}',
    'Configured in: Project MCPs',
  ]);
});

// The first two commands contain text shaped like an address with a login or a key, which must not
// be shortened for a project's server.
test.each([
  [{ command: 'sh', args: ['-c', 'a://;reboot;@b'] }, 'Command: sh -c a://;reboot;@b'],
  [
    { command: 'sh', args: ['-c', ': ://a?key=$(reboot)'] },
    'Command: sh -c ": ://a?key=$(reboot)"',
  ],
  [{ command: 'x', env: { NODE_OPTIONS: '--import=./y' } }, 'Variables: NODE_OPTIONS=--import=./y'],
  [{ command: 'x', env: { MY_KEY: '$OPENAI_API_KEY' } }, 'Variables: MY_KEY=$OPENAI_API_KEY'],
])('nothing that %j would run is hidden', (server, shown) => {
  const rows = drawServerConfig({ ...server, scope: 'project' }, 100).map(({ text }) => text);
  expect(rows).toContain(shown);
});
