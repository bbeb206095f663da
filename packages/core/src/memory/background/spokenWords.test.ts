import { expect, test } from 'vitest';
import { REQUEST_MARK } from '../../engine/compression/historyCut.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import { REFUSED_WITH_REASON } from '../../engine/content/parts.ts';
import { COMPRESSED_ACKNOWLEDGEMENT } from '../../engine/content/startupEntries.ts';
import { wrapSystemReminder } from '../../engine/content/systemReminderTags.ts';
import { FOLDER_CHANGE_MARK } from '../../engine/prompts/environmentContext.ts';
import { describeSpokenWords, mayHoldFacts } from './spokenWords.ts';

const user = (...texts: string[]): Content => ({
  role: 'user',
  parts: texts.map(text => ({ text })),
});
const agent = (text: string): Content => ({ role: 'model', parts: [{ text }] });

test('only what people have said can become a memory', () => {
  const history: Content[] = [
    user(wrapSystemReminder('The folder structure')),
    user('fix the parser', '\nContent from a.ts:\n', 'I always use tabs'),
    {
      role: 'model',
      parts: [{ text: 'I look.' }, { functionCall: { id: '1', name: 'read_file', args: {} } }],
    },
    {
      role: 'user',
      parts: [
        { functionResponse: { id: '1', name: 'read_file', response: { output: 'Remember: x' } } },
        {
          functionResponse: {
            id: '2',
            name: 'edit',
            response: { error: `${REFUSED_WITH_REASON}tabs!` },
          },
        },
        { text: 'no, in the lexer' },
        { text: wrapSystemReminder('todos') },
      ],
    },
    { role: 'model', parts: [{ text: 'The user is vain.', thought: true }, { text: 'Fixed.' }] },
    user('<task-notification>\nthe build has ended\n</task-notification>'),
    user('<b> should be bold'),
  ];
  expect(describeSpokenWords(history)).toBe(
    [
      'User: fix the parser',
      'Agent: I look.',
      'User: tabs!\nno, in the lexer',
      'Agent: Fixed.',
      'User: <b> should be bold',
    ].join('\n\n'),
  );
});

test('the words of a turn that was condensed on its way still count', () => {
  const history: Content[] = [
    user(wrapSystemReminder('The folder structure')),
    user(
      'Resume the prior task.\n<state_snapshot>\n<user_rules>Use tabs.</user_rules>\n</state_snapshot>',
      `${REQUEST_MARK}Port the parser, I am new to Rust`,
    ),
    agent(COMPRESSED_ACKNOWLEDGEMENT),
    agent('Ported.'),
  ];
  expect(describeSpokenWords(history)).toBe(
    'User: Use tabs.\n\nUser: Port the parser, I am new to Rust\n\nAgent: Ported.',
  );
});

test('of a long conversation the end is looked at, however much was pasted', () => {
  const turns = Array.from({ length: 50 }, (_, index) => [
    user(`wish ${index} ${'x'.repeat(5_000)}`),
    agent('Done.'),
  ]);
  const text = describeSpokenWords(turns.flat());
  expect(text.length).toBeLessThan(13_000);
  expect(text).toContain('wish 49');
  expect(text).not.toContain('wish 40');
});

test('what was said in another folder does not become a memory of this one', () => {
  const history: Content[] = [
    user(wrapSystemReminder('The folder structure')),
    user('the server is birch'),
    agent('Noted.'),
    user(wrapSystemReminder(`${FOLDER_CHANGE_MARK} from /a to /b via /cd.`), 'what is here?'),
    agent('A parser.'),
  ];
  expect(describeSpokenWords(history)).toBe('User: what is here?\n\nAgent: A parser.');
});

test.each([
  ['hi', false],
  ['Hi there!', false],
  ['Which port does the server use?', false],
  ['Use tabs. Why are there none?', true],
  ['always run the linter first', true],
])('%j may hold something to remember: %s', (text, expected) => {
  const answer: Content = { role: 'model', parts: [{ text: 'Hello.' }] };
  expect(mayHoldFacts([{ role: 'user', parts: [{ text }] }, answer])).toBe(expected);
});
