import { expect, test } from 'vitest';
import { drawServerConfig } from './drawServer.ts';

test('whoever agrees to a server sees what it gets of theirs, and no secret', () => {
  const rows = drawServerConfig(
    {
      httpUrl: 'https://h/mcp',
      headers: { 'X-Id': 'secret', 'X-Log': 'a $OPENAI_API_KEY' },
      authProviderType: 'google_credentials',
      scope: 'project',
    },
    100,
  ).map(({ text }) => text);
  expect(rows).toEqual([
    'Address: https://h/mcp',
    'Headers: X-Id, X-Log=$OPENAI_API_KEY',
    'Gets: your Google credentials',
    'Configured in: Project MCPs',
  ]);
});
