/*
 * Checks where `cutHistory` parts a conversation and which request it carries over. `write` turns
 * a string of letters into a history, and each row of the table pairs a history with the number of
 * entries that must stay and, where one is due, the request. All rows run through one body with
 * the same limits, so the shape of the history decides the outcome.
 */
import { expect, test } from 'vitest';
import type { Content } from '../content/contentTypes.ts';
import { cutHistory, EARLIER_MARK, REQUEST_MARK } from './historyCut.ts';

/** "u" a prompt, "m" an answer, "c" a call, "r" its result, "s" a reminder; in capitals a long one. */
function write(history: string): Content[] {
  return [...history].map((kind, index): Content => {
    // The filler has 5,000 characters, so one entry in capitals uses up the 500 tokens by itself,
    // while several short ones fit together.
    const filler = kind === kind.toUpperCase() ? ' word'.repeat(1_000) : '';
    // Letter and position tell the entries apart: in `sumuCRcr` the second prompt is `u3`, which
    // is the request that its row expects.
    const text = `${kind}${index}${filler}`;
    const id = 'c';
    switch (kind.toLowerCase()) {
      case 's':
        return { role: 'user', parts: [{ text: `<system-reminder>${text}</system-reminder>` }] };
      case 'c':
        return { role: 'model', parts: [{ functionCall: { id, name: 'x', args: { text } } }] };
      case 'r':
        return {
          role: 'user',
          parts: [{ functionResponse: { id, name: 'x', response: { text } } }],
        };
      default:
        return { role: kind.toLowerCase() === 'u' ? 'user' : 'model', parts: [{ text }] };
    }
  });
}

const user = (text: string): Content => ({ role: 'user', parts: [{ text }] });
/**
 * The request needs a part of its own, because `findRequest` takes only a text that begins with
 * `REQUEST_MARK`.
 */
const summarise = (request: string): Content[] => [
  {
    role: 'user',
    parts: [{ text: 'Resume the prior task' }, { text: `${REQUEST_MARK}${request}` }],
  },
  { role: 'model', parts: [{ text: 'Got it. Thanks for the additional context!' }] },
];
const SUMMARY = summarise('Make it so.');
/**
 * With 42 characters it is over `MAX_POINTER_LENGTH`, which is 30, so it can stand as the earlier
 * request behind a short prompt such as `u3`.
 */
const LONG_REQUEST = 'Have the parser read numbers with a comma.';

/** What the user typed came with the results of a call, and so did a notice. */
const TYPED: Content = {
  role: 'user',
  parts: [
    ...write('r')[0]!.parts!,
    { text: '<task-notification>done</task-notification>' },
    { text: 'No, in Rust.' },
  ],
};

// `kept` counts entries from the end, and undefined means that there is no cut. In `sUMucr` the
// pending part is `cr`, the short prompt before it still fits, and the long answer ends the walk,
// which leaves 3.
test.each<[what: string, history: Content[], kept: number | undefined, request?: string]>([
  ['the first prompt', write('su'), undefined],
  ['a prompt after one that was too long', write('sUu'), 1],
  ['a short conversation', write('sumumu'), undefined],
  ['a long turn before a short one', write('sUmumu'), 3],
  ['long turns only', write('sUMUMu'), 1],
  ['a prompt with its reminders', write('sUMssu'), 3],
  ['results for a short turn', write('sUMucr'), 3],
  ['results in a long turn', write('sumuCRcr'), 2, 'u3'],
  ['the first results of all', write('suCR'), undefined],
  ['a cancelled result before a prompt', write('sUMCru'), 1],
  ['a finished conversation', write('sUMum'), 2],
  ['a summary and a prompt', [...SUMMARY, ...write('u')], undefined],
  ['a summary and its call', [...SUMMARY, user('<background-tasks>'), ...write('cr')], undefined],
  ['a turn from before the summary', [...SUMMARY, ...write('crCRcr')], 2, 'Make it so.'],
  [
    'words typed during the turn',
    [...write('umuc'), TYPED, ...write('CRcr')],
    ...([2, 'u2\n\nNo, in Rust.'] as const),
  ],
  [
    'words typed after the summary',
    [...SUMMARY, ...write('c'), TYPED, ...write('CRcr')],
    ...([2, 'Make it so.\n\nNo, in Rust.'] as const),
  ],
  [
    'a prompt that only points to an earlier one',
    [user(LONG_REQUEST), ...write('mumuCRcr')],
    ...([2, `u3${EARLIER_MARK}${LONG_REQUEST}`] as const),
  ],
  [
    'another one after a summary',
    [...summarise(`u9${EARLIER_MARK}${LONG_REQUEST}`), ...write('muCRcr')],
    ...([2, `u1${EARLIER_MARK}${LONG_REQUEST}`] as const),
  ],
  [
    'the same with restored context',
    [...SUMMARY, user('<background-tasks>'), ...write('CRcr')],
    ...([2, 'Make it so.'] as const),
  ],
])('%s', (_, history, kept, request) => {
  const cut = cutHistory(history, { maxTokens: 500, mayKeepImages: true });
  expect(cut?.kept.length).toBe(kept);
  // Without a cut both sides are empty arrays, since the slice then begins at the end of the
  // history.
  expect(cut?.kept ?? []).toEqual(history.slice(history.length - (kept ?? 0)));
  expect(cut?.request).toBe(request);
});
