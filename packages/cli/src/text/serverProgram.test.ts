import { expect, test } from 'vitest';
import { describeWholeProgram } from './serverProgram.ts';

test.each([
  [{}, ''],
  [{ headers: { 'X-Log': 'a $OPENAI_API_KEY' } }, 'https://h/mcp (with $OPENAI_API_KEY)'],
  [{ httpUrl: 'https://ann:${GITHUB_TOKEN}@h/' }, 'https://h/ (with ${GITHUB_TOKEN})'],
  [{ httpUrl: 'https://h/$HOME' }, 'https://h/$HOME'],
  [{ oauth: { registrationUrl: 'https://h/$HOME' } }, 'https://h/mcp (with $HOME)'],
  [{ authProviderType: 'google_credentials' as const }, 'https://h/mcp (with google_credentials)'],
])('of an address with %j the user reads %j', (more, shown) => {
  expect(describeWholeProgram({ httpUrl: 'https://h/mcp', ...more })).toBe(shown);
});
