/*
 * Checks the pure helpers behind the reports: token breakdown, provider and output names,
 * collected answer texts and request summaries. The expected figures are worked out by hand from
 * short inputs, at about four characters per token and rounded up. Changing a fixture text
 * therefore means recalculating the numbers that depend on it.
 */
import { expect, test } from 'vitest';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import {
  type ContextUsageHost,
  createContextUsageSnapshot,
  indexLoadedSkillBodies,
} from './contextUsage.ts';
import { resolveGenAiOutputType, resolveGenAiProviderName } from './genAiNames.ts';
import { orderedFinishReasons, ResponseText, toContent } from './loggedContents.ts';
import { summarizeContents, summarizeOpenAIWireRequest } from './wireSummary.ts';

const SKILL = 'Skill A\nhow to';

/** A session with a memory, a skill that was loaded and a tool of a server. */
const host = {
  getUserMemory: () => ' MEMORY ',
  getAutoMemoryPrompt: () => 'never there',
  getAutoCompactThreshold: () => undefined,
  getSkillManager: () => undefined,
  getToolRegistry: () => ({
    getTool: (name: string) => {
      if (name === 'skill') {
        return { getLoadedSkillNames: () => new Set(['a']), getLoadedSkillContents: () => [SKILL] };
      }
      return name === 'remote' ? { serverName: 's', asFullyQualifiedTool() {} } : undefined;
    },
  }),
} as unknown as ContextUsageHost;

test('each part of a request is counted once', () => {
  const declare = (name: string) => ({ name, description: 'x'.repeat(40) });
  const skillAnswer = { name: 'skill', response: { output: SKILL } };
  const request = {
    model: 'm',
    contents: [
      { role: 'user' as const, parts: [{ text: 'x'.repeat(400) }] },
      { role: 'user' as const, parts: [{ functionResponse: skillAnswer }] },
    ],
    config: {
      systemInstruction: `${'y'.repeat(80)}MEMORY MEMORY`,
      tools: [{ functionDeclarations: ['skill', 'remote', 'read_file'].map(declare) }],
    },
  };
  // The instruction has 93 characters. One MEMORY takes 6 of them, giving 2 tokens, and the other
  // 87 give 22, so the second MEMORY stays with the prompt. The skill's 14 characters give 4
  // tokens, added to the 19 of its declaration and left out of the messages, whose 400 characters
  // make 100. The reserve is a fifth of the window.
  const snapshot = createContextUsageSnapshot(request, host, 32_000);
  expect(snapshot).toMatchObject({
    window_size_tokens: 32_000,
    compaction_reserve_tokens: 6_400,
    breakdown: {
      system_prompt_tokens: 22,
      memory_files_tokens: 2,
      mcp_tools_tokens: 19,
      builtin_tools_tokens: 20,
      skills_tokens: 19 + 4,
      messages_tokens: 100,
    },
  });
  // No snapshot is expected for an empty window, nor below for a tool entry with a key besides its
  // declarations.
  expect(createContextUsageSnapshot(request, host, 0)).toBeUndefined();
  const foreign = { ...request, config: { tools: [{ functionDeclarations: [], tool: 'x' }] } };
  expect(createContextUsageSnapshot(foreign, host, 32_000)).toBeUndefined();
  // A window whose threshold is no whole number.
  expect(createContextUsageSnapshot(request, host, 131_072)).toBeDefined();
});

test('skills that begin alike are told apart only as a whole', () => {
  // Two different bodies share the header 'a', so it points to none of them, while 'd' is unique
  // and points to itself. The repeated 'a\nb' is stored once, which leaves three outputs.
  const { outputByHeader, tokensByOutput } = indexLoadedSkillBodies(['a\nb', 'a\nc', 'a\nb', 'd']);
  expect([...outputByHeader]).toEqual([
    ['a', undefined],
    ['d', 'd'],
  ]);
  expect(tokensByOutput.size).toBe(3);
});

// The cases fix an order of precedence: the sign-in type beats a known host, and a match with the
// proxy address ignores case and a trailing slash. For an unknown host the name of the key
// variable or the auth type decides.
test.each<[Partial<ContentGeneratorConfig>, string]>([
  [{ authType: 'tarn-oauth', baseUrl: 'https://api.openai.com' }, 'lumeri'],
  [{ baseUrl: 'https://Proxy.test/v1/' }, 'lumeri'],
  [{ baseUrl: 'https://API.deepseek.com/v1' }, 'deepseek'],
  [{ baseUrl: 'https://x.test', apiKeyEnvKey: 'mistral_api_key' }, 'mistral_ai'],
  [{ authType: 'vertex-ai', baseUrl: 'https://x.test' }, 'gcp.vertex_ai'],
  [{}, 'openai'],
])('%o is reported as %s', (config, name) => {
  const given: ContentGeneratorConfig = { authType: 'openai', ...config };
  expect(resolveGenAiProviderName(given, 'https://proxy.test/v1')).toBe(name);
});

// A MIME type counts without its parameters and with a +json suffix. Two modalities at once are
// ambiguous and give no type.
test.each([
  ['vururi', { responseMimeType: 'application/problem+json; charset=utf-8' }, 'json'],
  ['vururi', { responseMimeType: 'audio/wav' }, 'speech'],
  ['vertex-ai', { responseModalities: ['Image'] }, 'image'],
  ['vururi', { responseModalities: ['TEXT', 'IMAGE'] }, undefined],
  ['anthropic', { responseMimeType: 'text/plain' }, undefined],
] as const)('%s with %o puts out %s', (authType, config, type) => {
  expect(resolveGenAiOutputType(authType, { ...config } as object)).toBe(type);
});

test('texts and reasons of an answer', () => {
  const response = (...texts: string[]) => ({
    candidates: [{ content: { role: 'model' as const, parts: texts.map(text => ({ text })) } }],
  });
  const collect = (maxLength: number, ...texts: string[]) => {
    const collected = new ResponseText(maxLength);
    collected.add(response(...texts));
    return collected.text;
  };
  // The marker takes 15 characters of the limit. A limit of 20 leaves five for text, so the six of
  // 'abcdef' are cut; a limit of 3 leaves none, and only the marker remains.
  expect(collect(20, 'abc', 'def')).toBe('abcde... [truncated]');
  expect(collect(3, 'abc')).toBe('... [truncated]');
  expect(collect(20, '')).toBeUndefined();
  const candidates = [
    { index: 1, finishReason: 'STOP' as const },
    { index: 0, finishReason: 'MAX_TOKENS' as const },
    {},
  ];
  // Reasons follow the candidates' index, not their place in the list, and a candidate without a
  // reason adds nothing.
  expect(orderedFinishReasons({ candidates })).toEqual(['MAX_TOKENS', 'STOP']);
  const thought = { text: 'a', thought: true };
  expect(toContent([thought, 'b']).parts).toEqual([{ text: 'a\n[Thought: true]' }, { text: 'b' }]);
});

test('summaries survive any input', () => {
  const messages = [{ role: 'user', content: 'ä' }, { content: [1] }, 'x'];
  // 'ä' takes two bytes in UTF-8 and [1] three as JSON. The bare 'x' is counted as a message but
  // has neither role nor content, so it adds 0 bytes under 'unknown'. The string 'true' is not
  // accepted as a flag.
  expect(summarizeOpenAIWireRequest({ stream: 'true', messages })).toMatchObject({
    model: 'unknown',
    stream: false,
    messageCount: 3,
    messageBytesByRole: { user: 2, unknown: 3 },
    topLevelKeys: ['messages', 'stream'],
  });
  const functionResponse = { response: 'ab', parts: 'cd' };
  expect(summarizeContents(['x', { parts: [{ functionResponse }] }])).toMatchObject({
    count: 2,
    roleCounts: { user: 1, unknown: 1 },
    partCount: 2,
    textBytes: 1,
    functionResponseBytes: 4,
  });
  expect(summarizeContents(undefined).count).toBe(0);
});
