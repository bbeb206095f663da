/*
 * Feeds fragments to a StreamingToolCallParser in the order of their arrival and compares the
 * calls that come out. The table covers the ways in which endpoints use index, id and name;
 * `assemble` plays each row into a new parser and shortens every call to one line. The last test
 * works on a parser directly, to check how it notices a cut stream and starts afresh.
 */
import { expect, test } from 'vitest';
import { StreamingToolCallParser } from './streamingToolCallParser.ts';

/**
 * In the order of `addChunk`: index, text, id, name. What is left out at the end was not sent with
 * that fragment.
 */
type Fragment = Parameters<StreamingToolCallParser['addChunk']>;

function assemble(fragments: Fragment[]): string[] {
  const parser = new StreamingToolCallParser();
  for (const fragment of fragments) parser.addChunk(...fragment);
  // Turn 1 shows up in the ids made for calls that came without one: the first is `call_1_0`, the
  // second `call_1_1`.
  return parser.getCompletedToolCalls(1).map(({ id, name, args, argsError }) => {
    // The reason has to come first: the arguments of a refused call may be empty, and it would
    // then look like a call without arguments.
    const given = argsError ? argsError.reason : JSON.stringify(args);
    return `${id} ${name} ${given}`;
  });
}

// In the row whose first fragment is empty, `b` can't be told from a second call of `x`, so it
// gets index 1 and the blank `a` becomes doubtful. `[1,` can't begin arguments, so `c` must
// continue `b`, and from then on new ids count as a habit. That is why `{}]}` is added too, though
// it starts with a brace. `a` stays blank and is left out.
test.each<[string, Fragment[], string[]]>([
  [
    'the official form',
    [
      [0, '', 'a', 'x'],
      [0, '{"p"'],
      [1, '', 'b', 'y'],
      [1, '{"q":'],
      [0, ':1}'],
      [1, '2}'],
    ],
    ['a x {"p":1}', 'b y {"q":2}'],
  ],
  [
    'index 0 for every call, a first one without arguments',
    [
      [0, '', 'a', 'x'],
      [0, '', 'b', 'y'],
      [0, '{"q"'],
      [0, ':2}'],
    ],
    ['a x {}', 'b y {"q":2}'],
  ],
  [
    'a new id in each fragment',
    [
      [0, '', 'a', 'x'],
      [0, '{"p":', 'b'],
      [0, '1}', 'c'],
    ],
    ['a x {"p":1}'],
  ],
  [
    'a new id and the full name in each fragment',
    [
      [0, '{"p":', 'a', 'x'],
      [0, '1}', 'b', 'x'],
    ],
    ['a x {"p":1}'],
  ],
  [
    'a new id and the full name in each fragment, the first one empty',
    [
      [0, '', 'a', 'x'],
      [0, '{"p":', 'b', 'x'],
      [0, '[1,', 'c', 'x'],
      [0, '{}]}', 'd', 'x'],
    ],
    ['b x {"p":[1,{}]}'],
  ],
  [
    'index 0 for every call, another call of the tool begins inside the first',
    [
      [0, '{"p":', 'a', 'x'],
      [0, '"a', 'a'],
      [0, '', 'b', 'x'],
      [0, '{}', 'b'],
      [0, 'b"}', 'a'],
    ],
    ['a x {"p":"ab"}', 'b x {}'],
  ],
  [
    'no ids and index 0 for two calls of one tool, the name of the second repeated at its end',
    [
      [0, '', undefined, 'x'],
      [0, '{"p":1}'],
      [0, '', undefined, 'x'],
      [0, '{"q":2}'],
      [0, '', undefined, 'x'],
    ],
    ['call_1_0 x {"p":1}', 'call_1_1 x {"q":2}'],
  ],
  [
    'no ids, names repeated',
    [
      [0, '{"p":', undefined, 'x'],
      [0, '1}', undefined, 'x'],
      [0, '{"q":2}', undefined, 'x'],
    ],
    ['call_1_0 x {"p":1}', 'call_1_1 x {"q":2}'],
  ],
  [
    'arguments before the name',
    [
      [0, '{"p":1}', 'a'],
      [0, '', 'a', 'x'],
    ],
    ['a x {"p":1}'],
  ],
  [
    'no index, one call after the other',
    [
      [undefined, '{"p":', 'a', 'x'],
      [undefined, '1}'],
      [undefined, '{"q":', 'b', 'y'],
      [undefined, '2}'],
    ],
    ['a x {"p":1}', 'b y {"q":2}'],
  ],
  [
    'no index, a call without arguments between the fragments of another',
    [
      [undefined, '{"p":', 'a', 'x'],
      [undefined, '', 'b', 'y'],
      [undefined, '1}'],
    ],
    ['a x {"p":1}', 'b y {}'],
  ],
  [
    'no index, two calls open: nothing tells whose the rest is',
    [
      [undefined, '{"p":', 'a', 'x'],
      [undefined, '{"q":', 'b', 'y'],
      [undefined, '1}'],
    ],
    ['a x AMBIGUOUS_FRAGMENTS', 'b y AMBIGUOUS_FRAGMENTS'],
  ],
  [
    'two calls that begin empty under one index, then two texts',
    [
      [0, '', 'a', 'x'],
      [0, '', 'b', 'y'],
      [0, '{"p":1}'],
      [0, '{"q":2}'],
    ],
    ['a x AMBIGUOUS_FRAGMENTS', 'b y AMBIGUOUS_FRAGMENTS'],
  ],
  [
    'one call inside another under one index',
    [
      [0, '{"p":', 'a', 'x'],
      [0, '{"q":2', 'b', 'y'],
      [0, '}'],
      [0, '1}'],
    ],
    ['a x {"p":1}', 'b y {"q":2}'],
  ],
  [
    'fragments in any order under one index: one text looks whole, but is mixed',
    [
      [0, '{"p":', 'a', 'x'],
      [0, '{"q":', 'b', 'y'],
      [0, '"of a"}'],
      [0, '"of b",'],
    ],
    ['a x AMBIGUOUS_FRAGMENTS', 'b y AMBIGUOUS_FRAGMENTS'],
  ],
  [
    'one id for two calls, each with an index of its own',
    [
      [0, '{"p":1}', 'a', 'x'],
      [1, '{"q":', 'a', 'y'],
      [1, '2}', 'a'],
      [2, '{"p":1}', 'a', 'x'],
    ],
    ['a x {"p":1}', 'a_2 y {"q":2}', 'a x {"p":1}'],
  ],
  ['text that is no object', [[0, '[1]', 'a', 'x']], ['a x NON_OBJECT']],
])('%s', (_name, fragments, calls) => {
  // Calls are compared in the order of their indices. In the row of mixed fragments `"of a"}` goes
  // to `b`, the call begun last, and makes it whole; `"of b",` then falls to `a`, which stays
  // broken. Since both were open under one index, the broken one spoils the other as well.
  expect(assemble(fragments)).toEqual(calls);
});

test('a parser serves many streams, and sees where one was cut off', () => {
  const parser = new StreamingToolCallParser();
  // The brace stands inside a string and closes nothing, so both the string and the object are
  // still open.
  parser.addChunk(0, '{"a":"}', undefined, undefined);
  // Without a name the call can't be given out, so its cut arguments don't count yet.
  expect(parser.hasIncompleteToolCalls()).toBe(false);
  // The fragment brings no text. It joins the waiting call at index 0, and the name alone changes
  // the result.
  parser.addChunk(0, '', 'a', 'x');
  expect(parser.hasIncompleteToolCalls()).toBe(true);
  parser.reset();
  // Asking also moves the counter on: a second question here would give 1.
  expect(parser.findNextAvailableIndex()).toBe(0);
  expect(parser.getCompletedToolCalls()).toEqual([]);
});
