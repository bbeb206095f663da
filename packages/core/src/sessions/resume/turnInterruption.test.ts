/*
 * Tests how the end of a history is classified, what notice the user gets for it, and which
 * entries count as prompts of the user. The histories are built from small helpers for entries and
 * parts, and the expected values follow from the order of the entries alone.
 */
import { expect, test } from 'vitest';
import type { Content, Part } from '../../engine/content/contentTypes.ts';
import { ATTACHMENT_PREFIXES } from '../../engine/content/startupEntries.ts';
import { wrapSystemReminder } from '../../engine/content/systemReminderTags.ts';
import { buildVisibleNotice, detectTurnInterruption, isApiUserPrompt } from './turnInterruption.ts';

const user = (...parts: Part[]): Content => ({ role: 'user', parts });
const model = (...parts: Part[]): Content => ({ role: 'model', parts });
/**
 * Without an id the key is left out, and such a call can't be reported as dangling.
 */
const call = (id?: string, name?: string): Part => ({ functionCall: { ...(id && { id }), name } });
const result: Part = { functionResponse: { id: '1', name: 'x', response: {} } };
/**
 * Has the form of an attachment that the engine puts back beside a summary, so it must not pass
 * for a prompt.
 */
const restored = user({ text: `${ATTACHMENT_PREFIXES[3]} a.txt` });
const reminder = user({ text: wrapSystemReminder('r') });

test.each<[string, Content[], object]>([
  ['nothing was said', [], { kind: 'none' }],
  ['the model has answered', [user({ text: 'a' }), model({ text: 'b' })], { kind: 'none' }],
  [
    'tools have returned',
    [model(call('1')), user({ text: 'a' }), user(result)],
    { kind: 'interrupted_prompt', parts: [result, { text: 'a' }] },
  ],
  ['only the engine has spoken', [model({ text: 'b' }), reminder], { kind: 'none' }],
  [
    'the conversation was compressed',
    [user({ text: 's' }), model({ text: 'b' }), restored],
    { kind: 'none' },
  ],
  [
    'a prompt behind a summary has no answer',
    [model({ text: 'b' }), restored, user({ text: 'a' })],
    { kind: 'interrupted_prompt', parts: [{ text: 'a' }] },
  ],
  ['a call has no id', [model(call())], { kind: 'none' }],
  [
    'tools are running',
    [model(call('1', 'x'), call('2'), { text: 'b' })],
    {
      kind: 'interrupted_turn',
      danglingCalls: [
        { callId: '1', name: 'x' },
        { callId: '2', name: 'unknown' },
      ],
    },
  ],
])('a session that ends when %s', (_name, history, expected) => {
  // In the case of returned tools both user entries behind the call are joined, and the result
  // moves ahead of the text although it came later.
  expect(detectTurnInterruption(history)).toEqual(expected);
});

test('the user hears of what was lost', () => {
  const repairs = [{ type: 'synthesized_tool_result' }, { type: 'other' }];
  // A clean outcome stays silent even when repairs and gaps are handed over.
  expect(buildVisibleNotice('clean', repairs, [1])).toBeUndefined();
  expect(buildVisibleNotice('degraded_history', [], [1, 2])).toContain('detected 2 missing');
  // Only one of the two repairs is a synthesized result, hence the 1.
  expect(buildVisibleNotice('interrupted_turn', repairs, [])).toContain('Synthesized 1 failed');
  // The pattern is tied to the end of the text, so it fails if a sentence about 0 results is
  // added.
  expect(buildVisibleNotice('interrupted_turn', [], [])).toMatch(/tool execution\.$/);
});

test('prompts are told from notices and results', () => {
  const ack = model({ text: 'ok' });
  const history = [
    reminder,
    user({ text: 'one' }),
    model(call('1')),
    user(result),
    ack,
    user({ text: '<notice>' }),
    ack,
    user({ text: 'two' }),
    ack,
  ];
  const options = { excludeTextPart: (text: string) => text.startsWith('<notice>') };
  const prompts = history.filter(entry => isApiUserPrompt(entry, options));
  // The reminder falls out by its tags, the tool result by its response part and the notice by the
  // option. The answers have another role.
  expect(prompts).toEqual([user({ text: 'one' }), user({ text: 'two' })]);
});
