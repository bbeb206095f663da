/*
 * Checks the history repairs on small hand-made conversations, written with helpers so that a case
 * reads as a list of turns. The merging and dropping functions return a list to compare, while
 * stripping the trailing answer changes the list it is given.
 */
import { expect, test } from 'vitest';
import type { AnthropicBlock, AnthropicMessage } from './anthropicTypes.ts';
import {
  dropEmptyTextThinkingBlocks,
  mergeConsecutiveAssistantMessages,
  mergeConsecutiveUserMessages,
  stripTrailingAssistantPrefill,
} from './historyRepairs.ts';

const text = (value: string): AnthropicBlock => ({ type: 'text', text: value });
const thought = (thinking: string): AnthropicBlock => ({ type: 'thinking', thinking });
const use = (id: string): AnthropicBlock => ({ type: 'tool_use', id, name: 'read', input: {} });
const result = (id: string, content = ''): AnthropicBlock => ({
  type: 'tool_result',
  tool_use_id: id,
  content,
});
const user = (...content: AnthropicBlock[]): AnthropicMessage => ({ role: 'user', content });
const answer = (...content: AnthropicBlock[]): AnthropicMessage => ({ role: 'assistant', content });

test('neighbours of one role are folded in the order that the protocol wants', () => {
  // The first two turns fold into 1, a, x. The third brings thought 2, which moves both thoughts
  // to the front, and its repeated call a is dropped.
  const turns = [answer(thought('1'), use('a')), answer(text('x')), answer(thought('2'), use('a'))];
  expect(mergeConsecutiveAssistantMessages(turns)).toEqual([
    answer(thought('1'), thought('2'), use('a'), text('x')),
  ]);
  // The first result for a call wins, so 'two' is lost.
  const said = [user(text('x')), user(result('a', 'one')), user(result('a', 'two'), text('y'))];
  expect(mergeConsecutiveUserMessages(said)).toEqual([
    user(result('a', 'one'), text('x'), text('y')),
  ]);
  const plain: AnthropicMessage[] = [{ role: 'assistant', content: 'a' }, answer(text('b'))];
  expect(mergeConsecutiveAssistantMessages(plain)).toEqual(plain);
});

test('a thought that the provider keeps to itself stays', () => {
  // In the first answer, which isn't the latest, the signature alone keeps the block.
  const hidden: AnthropicBlock = { type: 'thinking', thinking: '', signature: 's' };
  const messages = [answer(hidden, use('a')), user(result('a')), answer(hidden, use('b'))];
  expect(dropEmptyTextThinkingBlocks(messages)).toEqual(messages);
});

test('empty thoughts stay in the latest turn only', () => {
  // The first answer goes entirely, as no block is left in it; the empty user message stays, since
  // only assistant messages are filtered.
  const messages = [
    answer(thought('')),
    user(),
    answer(thought(''), text('a')),
    answer(thought('')),
  ];
  expect(dropEmptyTextThinkingBlocks(messages)).toEqual([
    user(),
    answer(text('a')),
    answer(thought('')),
  ]);
});

// Blank answers are popped until something else is last. A call or an empty thought doesn't count
// as blank, so a user message is added behind it.
test.each([
  [[user(text('a')), answer(text(' ')), answer()], [user(text('a'))]],
  [[answer(use('a'))], [answer(use('a')), user(text('Continue.'))]],
  [[answer(thought(''))], [answer(thought('')), user(text('Continue.'))]],
  [[], []],
])('a conversation ends with the user: %#', (messages, expected) => {
  stripTrailingAssistantPrefill(messages);
  expect(messages).toEqual(expected);
});
