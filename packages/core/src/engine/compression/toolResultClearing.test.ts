/*
 * Checks when clearing starts, how many results it spares, and what one pass takes out of a mixed
 * history. The helpers build call and result entries that share an id, because the pass learns a
 * result's file from its call. The last test then runs the pass on its own output to show that no
 * further tool result is cleared.
 */
import { expect, test } from 'vitest';
import type { Content, Part } from '../content/contentTypes.ts';
import {
  CLEARED_MEDIA,
  CLEARED_TOOL_RESULT,
  clearOldResults,
  evaluateTimeBasedTrigger,
  resolveKeepRecent,
} from './toolResultClearing.ts';

const MINUTE = 60_000;

test.each([
  [undefined, -60 * MINUTE, true],
  [undefined, -59 * MINUTE, false],
  [0, 0, true],
  [0, 5 * MINUTE, false],
  [-1, -600 * MINUTE, false],
  [0, undefined, false],
])('a threshold of %j minutes, last answer %j ms ago: %j', (minutes, offset, expected) => {
  // Negative offsets lie in the past. The row with +5 minutes gives a negative gap, which even a
  // threshold of 0 does not accept.
  const last = offset === undefined ? undefined : Date.now() + offset;
  const trigger = evaluateTimeBasedTrigger(last, { toolResultsThresholdMinutes: minutes });
  expect(trigger !== undefined).toBe(expected);
});

// '-3' is a whole number, so it wins over the setting and is then raised to 1; '2.5' is not, so
// the setting counts.
test.each([
  ['-3', 8, 1],
  ['12', 8, 12],
  ['2.5', 8, 8],
  ['x', 0.5, 5],
  [undefined, 0, 1],
])('the count %j with the setting %j keeps %i', (text, setting, expected) => {
  expect(resolveKeepRecent(text, setting)).toBe(expected);
});

const LONG = 'x'.repeat(400);
const image: Part = { inlineData: { mimeType: 'image/png', data: 'AAAA' } };

function call(id: string, name: string, file_path: string): Content {
  return { role: 'model', parts: [{ functionCall: { id, name, args: { file_path } } }] };
}
function result(id: string, name: string, response: object = { output: LONG }): Content {
  return { role: 'user', parts: [{ functionResponse: { id, name, response: { ...response } } }] };
}

test('old results lose their text and nothing else', () => {
  const picture: Content = {
    role: 'user',
    parts: [
      { functionResponse: { id: '5', name: 'camera', response: { output: LONG }, parts: [image] } },
    ],
  };
  // With one kept per kind, results 1, 3, 4 and 7 are old. Result 3 is an error and stays; result
  // 2 is left out of the count because `b` is preserved.
  const history = [
    call('1', 'read_file', 'a'),
    result('1', 'read_file'),
    call('2', 'read_file', 'b'),
    result('2', 'read_file'),
    call('3', 'edit', 'c'),
    result('3', 'edit', { error: LONG }),
    call('4', 'write_file', 'd'),
    result('4', 'write_file'),
    call('5', 'camera', ''),
    picture,
    { role: 'user' as const, parts: [image, { text: LONG }] },
    call('6', 'camera', ''),
    picture,
    { role: 'user' as const, parts: [image] },
    call('7', 'read_file', 'd'),
    result('7', 'read_file'),
    call('8', 'write_file', 'd'),
    result('8', 'write_file'),
  ];
  const before = structuredClone(history);
  const options = { keepRecent: 1, isReadPreserved: (path: string) => path === 'b' };
  const cleared = clearOldResults(history, options);
  expect(history).toEqual(before);
  expect(cleared?.history.map(({ role }) => role)).toEqual(history.map(({ role }) => role));
  // Compares by identity, so an untouched entry that was merely copied would show up here too.
  const changed = cleared?.history.filter((entry, index) => entry !== history[index]);
  expect(changed).toEqual([
    result('1', 'read_file', { output: CLEARED_TOOL_RESULT }),
    result('4', 'write_file', { output: CLEARED_TOOL_RESULT }),
    {
      role: 'user',
      parts: [
        {
          functionResponse: {
            ...picture.parts![0]!.functionResponse,
            parts: [{ text: CLEARED_MEDIA }],
          },
        },
      ],
    },
    { role: 'user', parts: [{ text: CLEARED_MEDIA }, { text: LONG }] },
    result('7', 'read_file', { output: CLEARED_TOOL_RESULT }),
  ]);
  // The text of `d` still stands in the call that has written it.
  expect(cleared?.record).toMatchObject({
    clearedToolResults: 3,
    clearedMedia: 2,
    evictedReadPaths: ['a'],
  });
  expect(clearOldResults(cleared?.history ?? [], options)?.record.clearedToolResults ?? 0).toBe(0);
});
