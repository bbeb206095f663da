/*
 * Checks, by table, which preview a tool name and its arguments lead to, and then how tool results
 * become text. The table goes through `createToolPreview`, so it also fixes the order in which the
 * detectors are tried.
 */
import { expect, test } from 'vitest';
import { extractDisplayContentText, getOutputText } from './outputText.ts';
import { createToolPreview } from './toolPreviews.ts';

/**
 * Longer than the 60 characters that a summary of arguments keeps.
 */
const long = 'x'.repeat(100);

// Each case holds the tool name, the arguments and the preview. Several are near misses: a
// `lineRange` of three numbers is passed over for offset and limit, and a limit of 0 gives no
// range, which leaves only a row for the path. In the last case with rows, the empty list `items`
// uses up one of the four places, so `fifth` isn't shown.
test.each<[string, object, object | undefined]>([
  [
    'edit',
    { file_path: 'a', old_string: 'x', new_string: '' },
    { kind: 'file_diff', path: 'a', oldText: 'x' },
  ],
  ['write_file', { file_path: 'a', content: 'x' }, { kind: 'file_diff', path: 'a', newText: 'x' }],
  ['read_file', { path: 'a', content: 'x' }, { kind: 'file_read', path: 'a' }],
  ['x', { path: 'a', offset: 10, limit: 20 }, { kind: 'file_read', path: 'a', range: [11, 30] }],
  [
    'x',
    { path: 'a', lineRange: [1, 2, 3], offset: 0, limit: 5 },
    { kind: 'file_read', path: 'a', range: [1, 5] },
  ],
  ['x', { path: 'a', limit: 0 }, { kind: 'rows', rows: [{ label: 'Path', value: 'a' }] }],
  ['x', { url: 'file:///a' }, { kind: 'web_fetch', url: 'file:///a' }],
  [
    'mcp__srv__do_it',
    { arguments: { apiKey: 'secret' } },
    {
      kind: 'mcp_invocation',
      serverId: 'srv',
      toolName: 'do_it',
      argsSummary: 'apiKey=[redacted]',
    },
  ],
  [
    'mcp__srv__',
    { query: long },
    {
      kind: 'mcp_invocation',
      serverId: 'srv',
      toolName: '',
      argsSummary: `query=${'x'.repeat(60)}…`,
    },
  ],
  ['Task', { description: 'd' }, { kind: 'subagent_delegation', agentName: 'subagent', task: 'd' }],
  [
    'shell',
    { pattern: 'p', matches: ['a', { path: 'b' }, 3] },
    { kind: 'search', query: 'p', resultCount: 3, top: ['a', 'b', '3'] },
  ],
  ['grep', { query: 'q', results: [], total: 40 }, { kind: 'search', query: 'q', resultCount: 40 }],
  ['eslint_fix', { code: 'c' }, { kind: 'code_block', code: 'c' }],
  ['image_gen', { prompt: 'a cat' }, { kind: 'image_generation', prompt: 'a cat' }],
  ['bash', { command: 'ls', directory: '/a' }, { kind: 'command', command: 'ls', directory: '/a' }],
  [
    'ask',
    { questions: [{ header: 'h', options: [{ label: 'a' }, 'b'] }, 5] },
    {
      kind: 'questions',
      questions: [
        { header: 'h', question: 'Question', options: [{ label: 'a' }], raw: expect.anything() },
      ],
    },
  ],
  [
    'x',
    { mode: 'm', force: true, items: [], token: 't', fifth: 5 },
    {
      kind: 'rows',
      rows: [
        { label: 'mode', value: '"m"' },
        { label: 'force', value: 'true' },
        { label: 'token', value: '[redacted]' },
      ],
    },
  ],
  ['x', {}, undefined],
])('%s with %j', (toolName, input, preview) => {
  // `toEqual` passes over members that are undefined, so it doesn't tell a missing member from an
  // undefined one.
  expect(createToolPreview(input, { toolName })).toEqual(preview);
});

test('the text of what a tool has given back', () => {
  expect(getOutputText({ stdout: '', stderr: 'x' })).toBe('');
  // The undefined entry becomes '' and is filtered out, so it leaves no blank line.
  expect(getOutputText(['a', undefined, { content: [{ text: 'b' }] }])).toBe('a\nb');
  // The value at depth 7 is replaced by the marker before the string is reached.
  expect(getOutputText([[[[[[[['deep']]]]]]]])).toBe('[output truncated]');
  const part = (text: string) => ({ type: 'content', content: { type: 'text', text } });
  expect(extractDisplayContentText([part('a'), { type: 'diff' }, part('b')])).toBe('a\nb');
  expect(extractDisplayContentText([part('a'), part('x'.repeat(4_000))])).toBeUndefined();
});
