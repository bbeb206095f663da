/*
 * Checks how an MCP answer becomes parts and display text, how errors are told apart, how a call
 * is cut down for a reviewer, and how app metadata is read. The tests share no state. Those about
 * content wrap their input with one helper in the function response shape that the transforming
 * code reads; the others pass plain objects.
 */
import { expect, test } from 'vitest';
import { getMcpAppResourceUri, isMcpToolVisibleToModel } from './mcpApps.ts';
import { buildMcpClassifierInput, MCP_CLASSIFIER_MAX_TOTAL_CHARS } from './mcpClassifierInput.ts';
import { getDisplayFromParts, isMCPToolError, transformMcpContentToParts } from './mcpContent.ts';

const answer = (response: Record<string, unknown>) => [
  { functionResponse: { name: 'paint', response } },
];

// Five blocks give four parts: the unknown type and the empty resource yield nothing, while the
// blob yields a note and its data.
test('each block becomes what the model can read', () => {
  const content = [
    { type: 'text', text: 'a' },
    { type: 'unheard-of' },
    { type: 'resource', resource: { blob: 'QQ==' } },
    { type: 'resource', resource: {} },
    { type: 'resource_link', name: 'doc', uri: 'x://doc' },
  ];
  const parts = transformMcpContentToParts(answer({ content }));
  expect(parts).toEqual([
    { text: 'a' },
    {
      text: "[Tool 'paint' provided the following embedded resource with mime-type: application/octet-stream]",
    },
    { inlineData: { mimeType: 'application/octet-stream', data: 'QQ==' } },
    { text: 'Resource Link: doc at x://doc' },
  ]);
  expect(getDisplayFromParts(parts.slice(2))).toBe(
    '[application/octet-stream]\nResource Link: doc at x://doc',
  );
  expect(transformMcpContentToParts(answer({}))).toEqual([
    { text: '[Error: Could not parse tool response]' },
  ]);
});

// 20 of the 300 pictures are kept, and the last part tells of the other 280.
test('of many pictures, the model gets as many as it can take', () => {
  const content = Array(300).fill({ type: 'image', mimeType: 'image/png', data: 'QQ==' });
  const parts = transformMcpContentToParts(answer({ content }));
  expect(parts.filter(({ inlineData }) => inlineData)).toHaveLength(20);
  expect(parts.at(-1)).toEqual({ text: '[280 more pictures or files are left out.]' });
});

// The text 'true' counts like the boolean, so a server that sends the flag as a string still has
// its error noticed.
test.each([
  [{ isError: 'true' }, true],
  [{ isError: true }, true],
  [{ isError: false }, false],
  [undefined, false],
])('%j is an error: %s', (error, expected) => {
  expect(isMCPToolError(answer({ content: [], error }))).toBe(expected);
});

test('a reviewer sees every argument of a call, however long the first one is', () => {
  const input = buildMcpClassifierInput({
    serverName: 's',
    serverToolName: 't',
    annotations: { title: 'x', readOnlyHint: true },
    params: { text: 'x'.repeat(100_000), target: '/etc/passwd' },
  });
  expect(input).toMatchObject({
    server: 's',
    tool: 't',
    annotations: { readOnlyHint: true },
    arguments_truncated: true,
    arguments: { target: '/etc/passwd' },
  });
  // The 200 leave room for keys, quotes and annotations, which the budget doesn't count.
  expect(JSON.stringify(input).length).toBeLessThan(MCP_CLASSIFIER_MAX_TOTAL_CHARS + 200);
  const long = { serverName: 's'.repeat(9_000), serverToolName: 't', params: {} };
  expect(buildMcpClassifierInput(long)).toMatchObject({ name_truncated: true });
});

// A null visibility counts as none given, so the model sees the tool. In the last row the 5 is
// neither null nor undefined, so the flat key isn't consulted and no address results.
test.each([
  [{ ui: { resourceUri: 'ui://a', visibility: ['app'] } }, 'ui://a', false],
  [{ ui: { visibility: null }, 'ui/resourceUri': 'ui://b' }, 'ui://b', true],
  [{ 'ui/resourceUri': 'https://b' }, undefined, true],
  [{ ui: { resourceUri: 5 }, 'ui/resourceUri': 'ui://b' }, undefined, true],
])('%j: app %s, for the model %s', (_meta, uri, isVisible) => {
  expect(getMcpAppResourceUri({ _meta })).toBe(uri);
  expect(isMcpToolVisibleToModel({ _meta })).toBe(isVisible);
});
