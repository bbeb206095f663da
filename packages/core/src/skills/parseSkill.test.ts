/*
 * Pins down how the text of a skill file becomes a skill: which headers are refused and with which
 * message, what is silently dropped, and which spellings of other programs are understood. Nearly
 * all the tests go through `parse`, which wraps header lines and a body into a whole file of level
 * `project`.
 */
import { expect, test } from 'vitest';
import { parseSkillContent } from './parseSkill.ts';

const parse = (header: string, body = 'Do it.') =>
  parseSkillContent(`---\n${header}\n---\n${body}`, '/s/SKILL.md', 'project');
/**
 * Ends with a line break, so that a case can append its own header lines directly.
 */
const NAMED = 'name: a\ndescription: b\n';

// The first case shows that all faults come in one message, joined by "; ". The anchors `^` and
// `$` in the case with `[Read, 1, 2]` prove that two bad entries are reported once, and that
// nothing else is wrong.
test.each([
  ['', /Missing or invalid "name" field; Missing or invalid "description" field/],
  ['name: " "\ndescription: b', /"name" cannot be empty/],
  ['name: ../a\ndescription: b', /"name" must be made of/],
  ['name: ..\ndescription: b', /"name" must be made of/],
  [`${NAMED}allowedTools: Read`, /"allowedTools" must be an array/],
  [`${NAMED}allowed-tools: [Read, 1, 2]`, /^"allowedTools" must contain only strings$/],
  [`${NAMED}model: 4`, /"model" must be a string/],
  [`${NAMED}paths: src/**`, /must be an array of glob patterns/],
  [`${NAMED}paths: [/src]`, /"\/src" looks absolute/],
  [`${NAMED}paths: ['C:\\src']`, /looks absolute/],
  [`${NAMED}paths: ['src\\..\\..\\x']`, /contains a ".." segment/],
])('%j is refused', (header, message) => {
  expect(() => parse(header)).toThrow(message);
});

test('a file without a header is no skill', () => {
  expect(() => parseSkillContent('Do it.', '/s/SKILL.md', 'user')).toThrow(/header/);
});

test('what has no meaning is left out, and known hooks stay', () => {
  const hook = '{ hooks: [{ type: command, command: lint }, { type: nonsense }] }';
  const skill = parse(
    `${NAMED}priority: high\nmodel: inherit\npaths: ['', ' ']\nsince: 2024-01-01\nhooks:\n  PreToolUse: [1, ${hook}]\n  Nonsense: []\n  Stop: {}`,
  );
  expect(skill).toEqual({
    name: 'a',
    description: 'b',
    body: 'Do it.',
    filePath: '/s/SKILL.md',
    level: 'project',
    userInvocable: true,
    modelInvocable: true,
    hooks: { PreToolUse: [{ hooks: [{ type: 'command', command: 'lint' }] }] },
  });
});

// Spaces and commas separate tools only outside of parentheses, so `Bash(npm run a, b)` stays one
// rule.
test('a skill of another program lists its tools in one text', () => {
  const tools = 'Read, Bash (git add:*) Grep,Bash(npm run a, b)';
  const { allowedTools } = parse(`${NAMED}allowed-tools: ${tools}`);
  expect(allowedTools).toEqual(['Read', 'Bash (git add:*)', 'Grep', 'Bash(npm run a, b)']);
});

test('a skill that the agent has written itself gives it no rights', () => {
  const hooks = 'hooks: { Stop: [{ hooks: [{ type: command, command: x }] }] }';
  const skill = parse(`${NAMED}source: auto-skill\nallowedTools: [Bash]\n${hooks}`);
  expect(skill).not.toHaveProperty('allowedTools');
  expect(skill).not.toHaveProperty('hooks');
});

// The second colon in `Use it: always` is what breaks the YAML. The priority must still arrive as
// a number, not as text.
test('a header that is no YAML is still read line by line', () => {
  const skill = parse('name: a\ndescription: Use it: always\npriority: 2');
  expect(skill).toMatchObject({ description: 'Use it: always', priority: 2 });
});
