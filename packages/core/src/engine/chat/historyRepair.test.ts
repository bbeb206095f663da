/*
 * Checks the two ways in which a history is put in order, each with a table of small
 * conversations. Curating returns a new list, so its result is compared directly. Repair changes
 * the list it is given, so that list is compared after the call, together with the ids reported as
 * injected or dropped. The helpers build entries whose answers differ by origin: a real one
 * carries `output`, one made up by the repair carries `error`.
 */
import { expect, test } from 'vitest';
import type { Content, Part } from '../content/contentTypes.ts';
import { extractCuratedHistory, repairOrphanedToolUseTurns } from './historyRepair.ts';
import { UPSTREAM_DEGRADED_PLACEHOLDER } from './responseValidation.ts';

const text = (value: string): Part => ({ text: value });
const call = (id: string): Part => ({ functionCall: { id, name: 'ls' } });
const answer = (id: string): Part => ({
  functionResponse: { id, name: 'ls', response: { output: id } },
});
/**
 * The error text must equal the reason handed to the repair below, since the comparison covers
 * whole entries.
 */
const missing = (id: string): Part => ({
  functionResponse: { id, name: 'ls', response: { error: 'gone' } },
});
const user = (...parts: Part[]): Content => ({ role: 'user', parts });
const model = (...parts: Part[]): Content => ({ role: 'model', parts });

test.each<[string, Content[], Content[]]>([
  [
    'a spoilt turn goes, and its neighbours become one',
    [user(text('a')), model(text('')), user(text('b'))],
    [user(text('a'), text('b'))],
  ],
  [
    'one spoilt turn takes its whole run along',
    [user(text('a')), model(text('b')), model({})],
    [user(text('a'))],
  ],
  [
    'a placeholder goes alone',
    [user(text('a')), model(text('b')), model(text(UPSTREAM_DEGRADED_PLACEHOLDER))],
    [user(text('a')), model(text('b'))],
  ],
])('curating: %s', (_, history, curated) => {
  expect(extractCuratedHistory(history)).toEqual(curated);
});

// Each row holds the name, the history before, the history after, and the call ids that the result
// must report.
test.each<[string, Content[], Content[], { injected: string[]; dropped: string[] }]>([
  [
    'answers move to where they belong, and each counts once',
    [model(call('a'), call('b')), user(answer('b')), user(text('x'), answer('a'), answer('b'))],
    [model(call('a'), call('b')), user(answer('b'), answer('a')), user(text('x'))],
    { injected: [], dropped: ['b'] },
  ],
  [
    'calls at the very end get an entry of answers',
    [model(call('a')), model(text('x'))],
    [model(call('a')), user(missing('a')), model(text('x'))],
    { injected: ['a'], dropped: [] },
  ],
  [
    'answers stand before what the user says',
    [model(call('a'), call('open')), user(text('x'))],
    [model(call('a'), call('open')), user(missing('a'), text('x'))],
    { injected: ['a'], dropped: [] },
  ],
  [
    'a placeholder does not part a call from its answer',
    [model(call('a')), model(text(UPSTREAM_DEGRADED_PLACEHOLDER)), user(answer('a'))],
    [model(call('a')), model(text(UPSTREAM_DEGRADED_PLACEHOLDER)), user(answer('a'))],
    { injected: [], dropped: [] },
  ],
])('repair: %s', (_, history, repaired, { injected, dropped }) => {
  const before = structuredClone(history);
  // The copy is shallow on purpose: it holds the very entry objects that the repair sees, while
  // `before` holds deep copies. A change made inside an entry would make the two differ.
  const entries = [...history];
  // The id `open` stands for a call that may still get its answer, so the third case expects none
  // for it.
  const result = repairOrphanedToolUseTurns(history, 'gone', {
    preserveCallIds: new Set(['open']),
  });
  expect(history).toEqual(repaired);
  expect(result.injected.map(({ callId }) => callId)).toEqual(injected);
  expect(result.droppedDuplicates.map(({ callId }) => callId)).toEqual(dropped);
  // Whoever holds an entry of the old history still sees what it held.
  expect(entries).toEqual(before);
});
