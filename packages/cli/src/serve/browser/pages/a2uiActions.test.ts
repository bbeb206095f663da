/*
 * Checks how the tool server for drawn interfaces is picked from the project's settings, and how
 * its answer is read. The first test goes the whole way, with a server started as a program of its
 * own; the others give single functions prepared values.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { toolServerProgram } from '@tarn-code/testkit/mcp/toolServerProgram';
import { expect, test } from 'vitest';
import {
  callA2uiAction,
  extractA2uiActionResult,
  findFromSettingsFile,
  usableServerConfig,
} from './a2uiActions.ts';

const files = useTestHome();

test('the server is found by its name, called once and ended', async () => {
  const args = [toolServerProgram, '{}'];
  const server = JSON.stringify({ command: process.execPath, args });
  // Only the last one fits: 'ui' lacks the word, 'a2ui-bad' has a scheme other than http or https,
  // and 'My-A2UI' matches because case doesn't count.
  const servers = `"ui": ${server}, "a2ui-bad": { "httpUrl": "ws://x" }, "My-A2UI": ${server}`;
  files.write('.tarn/settings.json', `{ // drawn\n "mcpServers": { ${servers} } }`);
  const found = findFromSettingsFile(files.project);
  expect(found?.name).toBe('My-A2UI');
  expect(found && (await callA2uiAction(found.config, { text: 'pressed' }))).toEqual({
    commands: null,
    fallback: 'a2ui_action says: pressed',
  });
});

test.each([
  [{ httpUrl: 'ws://x', command: 'x' }, false],
  [{ httpUrl: 'https://x' }, true],
  [{ command: ' ' }, false],
  [null, false],
])('%j can be reached: %s', (config, expected) => {
  expect(usableServerConfig(config)).toBe(expected);
});

test('of an answer, the first list of commands counts, and all of its words', () => {
  const text = (words: string) => ({ type: 'text', text: words });
  const drawn = (json: string) => ({
    type: 'resource',
    resource: { mimeType: 'application/json+a2ui', text: json },
  });
  // `{}` is valid JSON but no list, so it is passed over; [1] wins and [2] is not looked at.
  const content = [text('a'), drawn('{}'), drawn('[1]'), text('b'), drawn('[2]')];
  expect(extractA2uiActionResult({ content })).toEqual({ commands: [1], fallback: 'ab' });
  expect(() => extractA2uiActionResult({ isError: true })).toThrow('unknown error');
});
