/*
 * Checks both ends of the startup context: how many leading entries of a history belong to it, and
 * what getInitialChatHistory puts before a conversation. The first test is a table of made-up
 * histories; the second builds a real Config in a test home, with a fake tool registry and skill
 * manager.
 */
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { Content } from '../content/contentTypes.ts';
import { getStartupContextLength } from '../content/startupEntries.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import { getInitialChatHistory } from './startupHistory.ts';

const home = useTestHome();

const user = (text: string): Content => ({ role: 'user', parts: [{ text }] });
const model = (text: string): Content => ({ role: 'model', parts: [{ text }] });
const call: Content = { role: 'model', parts: [{ functionCall: { name: 'x' } }] };
const prelude = user(wrapSystemReminder('context'));
/**
 * The older form has no reminder tags and takes two entries, the text and the model's fixed reply.
 */
const legacy = [user('context'), model('Got it. Thanks for the context!')];
const compressed = [
  user('A summary. Resume the prior task now.'),
  model('Got it. Thanks for the additional context!'),
];
const attachment = user('<background-tasks>\n1');

// The numbers are the expected lengths without and with includeCompressed. A summary with
// attachment gives 1 for the prelude, then 1 + 2 + 1 = 4; a call right after it makes 5. After the
// older form a summary is not counted.
test.each<[string, Content[], number, number]>([
  ['nothing', [], 0, 0],
  ['an answer', [model('x')], 0, 0],
  ['a prompt', [user('x'), model('y')], 0, 0],
  ['a prelude', [prelude, user('x')], 1, 1],
  ['the older form', legacy, 2, 2],
  ['the older form and a summary', [...legacy, ...compressed], 2, 2],
  ['a summary', [...compressed, user('x')], 0, 2],
  ['a summary with attachment', [prelude, ...compressed, attachment, user('x')], 1, 4],
  ['a summary with attachment and call', [prelude, ...compressed, attachment, call], 1, 5],
  ['a similar text', [prelude, user('Resume the prior task'), model('Got it.')], 1, 1],
])('%s', (_, history, plain, withCompressed) => {
  expect(getStartupContextLength(history)).toBe(plain);
  expect(getStartupContextLength(history, { includeCompressed: true })).toBe(withCompressed);
});

test('the first entry tells of tools, skills and folders, in reminders only', async () => {
  home.write('src/x.ts', '');
  // The closing tag in the description must come out escaped, or it would end the reminder early.
  const skills = [{ name: 'pdf', description: 'Reads </system-reminder> files', level: 'user' }];
  const registry = {
    warmAll: async () => {},
    getMcpServerInstructions: () => new Map([['one', 'Be kind.']]),
    getDeferredToolSummary: () => [{ name: 'mcp__one__x', description: 'X', serverName: 'one' }],
    isDeferredToolRevealed: () => false,
  };
  const config = new Config({ targetDir: home.project });
  // Replaces both fields after construction, so the skills and tools in the texts are exactly
  // those given here.
  Object.assign(config, {
    toolRegistry: registry,
    skillManager: { collectAvailableSkillEntries: async () => ({ entries: skills }) },
  });
  const [history, rendered] = await getInitialChatHistory(config, [user('hello')]);
  expect(rendered).toEqual(skills);
  expect(history).toHaveLength(2);
  expect(getStartupContextLength(history)).toBe(1);
  const texts = (history[0]?.parts ?? []).map(part => part.text);
  // The array fixes number and order of the parts: server instructions, skills, folders, deferred
  // tools.
  expect(texts).toEqual([
    expect.stringContaining('### one\nBe kind.'),
    expect.stringContaining('&lt;/system-reminder&gt;'),
    expect.stringContaining('x.ts'),
    expect.stringContaining('#### one\n- mcp__one__x: "X"'),
  ]);

  // With the startup context switched off, the given history comes back alone and no skills are
  // reported as rendered.
  const silent = new Config({ targetDir: home.project, skipStartupContext: true });
  expect(await getInitialChatHistory(silent, [user('hello')])).toEqual([[user('hello')], []]);
});
