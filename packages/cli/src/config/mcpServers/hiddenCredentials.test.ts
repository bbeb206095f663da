import { expect, test } from 'vitest';
import { hideCredentials } from './hiddenCredentials.ts';

test.each([
  ['https://ann:secret@h/mcp', 'https://h/mcp'],
  [
    'npx mcp-remote https://h/mcp?api_key=secret',
    'npx mcp-remote https://h/mcp?api_key=[redacted]',
  ],
  // It gets the variable, and who agrees to the server has to know that.
  ['https://ann:${GITHUB_TOKEN}@h/$PLACE', 'https://h/$PLACE (with ${GITHUB_TOKEN})'],
])('%s is shown as %s', (text, shown) => expect(hideCredentials(text)).toBe(shown));
