/*
 * Checks what a reader gets to see of a user message and what is held back: blocks added by hooks,
 * and references put behind the typed text. The table covers the projection that a search would
 * use; the test after it covers the stricter one for people. The last two pin down the exact text
 * shapes on which the hiding depends.
 */
import { expect, test } from 'vitest';
import { wrapUserPromptSubmitContext } from '../../hooks/promptContext.ts';
import {
  isUserPromptSubmitContextPartText,
  projectTypedPrompt,
  projectUserTranscriptForDisplay,
  stripGeneratedAttachmentTokens,
} from './userDisplay.ts';

const HOOK_PART = { text: wrapUserPromptSubmitContext('from a hook') };
const IMAGE = { inlineData: { mimeType: 'image/png', data: '' } };

// A recorded displayText counts here only beside a hook part or a hookContext, so the first row
// still shows what was sent. In the call row, `&amp;amp;` becomes `&amp;`, because entities are
// decoded just once.
test.each([
  ['what was typed', { displayText: 'typed' }, [{ text: 'sent' }], { parts: [{ text: 'sent' }] }],
  [
    'what was typed beside a hook',
    { displayText: 'typed' },
    [{ text: 'sent' }, IMAGE, HOOK_PART],
    { displayText: 'typed', parts: [IMAGE] },
  ],
  ['no word of a hook', undefined, [{ text: 'sent' }, HOOK_PART], { parts: [{ text: 'sent' }] }],
  ['no word of a hook', { hookContext: 'x' }, [IMAGE, HOOK_PART], { parts: [IMAGE] }],
  [
    'what was asked of the agent in a call',
    undefined,
    [
      {
        text: '<realtime_delegation>\n  <input>a &lt; b &amp;amp;</input>\n</realtime_delegation>',
      },
    ],
    { displayText: 'a < b &amp;', parts: [] },
  ],
  ['a lone block, which somebody typed', undefined, [HOOK_PART], { parts: [HOOK_PART] }],
])('shows %s', (_name, systemPayload, parts, expected) => {
  const message = { role: 'user' as const, parts };
  expect(projectUserTranscriptForDisplay({ message, systemPayload })).toEqual(expected);
});

test('people see what was typed, with its pictures, and not what the agent got beside it', () => {
  const message = { role: 'user' as const, parts: [{ text: 'You are in a chat. Ann: hi' }, IMAGE] };
  const record = { message, systemPayload: { displayText: 'hi' } };
  expect(projectTypedPrompt(record)).toEqual({ displayText: 'hi', parts: [IMAGE] });
});

test('a block of a hook is one whole block', () => {
  const { text } = HOOK_PART;
  // Both tags now share one line feed: the text starts and ends as it should, yet is one character
  // shorter than the two together.
  const overlapping = text.replace('\nfrom a hook\n', '\n');
  const cases = [` ${text}\n`, `${text}\n${text}`, overlapping, `x${text}`];
  expect(cases.map(isUserPromptSubmitContextPartText)).toEqual([true, false, false, false]);
});

test('references to attachments are taken off only where they were put', () => {
  const attachmentReferences = [
    { type: 'resource', attachmentId: 'a b' },
    { type: 'image', attachmentId: 'c' },
  ];
  // Only the resource yields a token, with its space encoded; the image adds none. The token goes
  // when it is the whole text or follows an empty line, so the third text keeps it.
  const token = '@attachment:///a%20b';
  const texts = [`words\n\n${token}`, token, `words\n${token}`, 'words'];
  expect(texts.map(it => stripGeneratedAttachmentTokens(it, { attachmentReferences }))).toEqual([
    'words',
    '',
    `words\n${token}`,
    'words',
  ]);
});
