/*
 * Plays scripted tool calls and thoughts to a fresh `LoopDetectionService` and checks at which one
 * the turn ends, and why. `run`, `read` and `times` build the steps; `watch` feeds them in order
 * and hands over a result, where a step has one, before the next call goes in. The tables expect
 * exact call numbers, so a changed threshold in the service shows up here as a shifted number.
 */
import { expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ConfigParameters } from '../../config/parameters.ts';
import { UNCHANGED_FILE } from '../../files/fileReadCache.ts';
import { LoopDetectionService } from './loopDetectionService.ts';

interface Step {
  name: string;
  args?: Record<string, unknown>;
  /** What the call returns, before the next one is made. */
  result?: string;
}

/** The number of the call that ended the turn, counted from 1, and the kind of loop. */
function watch(steps: readonly Step[], parameters: ConfigParameters = {}) {
  const service = new LoopDetectionService(new Config(parameters));
  service.reset('p');
  for (const [index, { name, args = {}, result }] of steps.entries()) {
    const id = `c${index}`;
    if (service.addToolCall({ name, args }, id)) return [index + 1, service.getLastLoopType()];
    // With no result there is nothing to compare, so a plain repeated `ls` is stopped on its fifth
    // call.
    if (result === undefined) continue;
    service.addToolResult(id, [{ functionResponse: { id, name, response: { output: result } } }]);
  }
  return undefined;
}

function times(count: number, make: (index: number) => Step | Step[]): Step[] {
  return Array.from({ length: count }, (_, index) => make(index)).flat();
}

const run = (command: string, description?: string): Step => ({
  name: 'run_shell_command',
  args: { command, description },
});
const read = (file: unknown, result?: string): Step => ({
  name: 'read_file',
  args: { file },
  result,
});

// The numbers follow from the thresholds: the `npm test` of round 30 is call 60, six pairs of `a`
// and `b` make 12, and one `make` plus 290 reads make 291. While a turn has only read, the read
// guard stays silent, so there it is the 400th call in a row to one tool that ends it. Changing
// results restart the count of equal calls, and 20 of them stay below the limit of 30 for the
// whole turn.
test.each<[string, Step[], [number, string] | undefined]>([
  ['one call for ever', times(9, () => run('ls')), [5, 'consecutive_identical_tool_calls']],
  ['waiting for what takes long', times(20, () => run('sleep 5; cat job.status')), undefined],
  ['waiting for a change that comes', times(20, at => read('log', `line ${at}`)), undefined],
  [
    'reading what never changes',
    times(20, () => read('log', 'same')),
    [5, 'consecutive_identical_tool_calls'],
  ],
  [
    'reading an unchanged file, whose text comes every other time',
    times(20, at => read('log', at % 2 ? UNCHANGED_FILE : 'same')),
    [5, 'consecutive_identical_tool_calls'],
  ],
  [
    'an overview with ever new descriptions',
    times(9, at => run('git  status', `look ${at}`)),
    [5, 'shell_command_stagnation'],
  ],
  [
    'overviews with work in between',
    times(9, at => [run('git status'), run(`make ${at}`)]),
    undefined,
  ],
  [
    '25 rounds of edits and tests',
    times(25, at => [{ name: 'edit', args: { at } }, run('npm test')]),
    undefined,
  ],
  [
    'the same test without end',
    times(40, at => [{ name: 'edit', args: { at } }, run('npm test')]),
    [60, 'global_tool_call_duplicate'],
  ],
  [
    'two calls in turns',
    times(20, () => [run('a'), run('b')]),
    [12, 'alternating_tool_call_pattern'],
  ],
  ['a long row of different commands', times(399, at => run(`make ${at}`)), undefined],
  ['one tool without end', times(500, at => read(at)), [400, 'action_stagnation']],
  [
    'reading on after the first change',
    [run('make'), ...times(200, at => [read(at), { name: 'glob', args: { at } }])],
    [291, 'read_file_loop'],
  ],
])('%s', (_name, steps, expected) => {
  expect(watch(steps)).toEqual(expected);
});

test('the cap on calls is hard when it was set, else it lets new work through', () => {
  // These are 2,200 calls, no two alike, so only the cap can end the turn.
  const diverse = times(1_100, at => [run(`make ${at}`), { name: 'edit', args: { at } }]);
  const cap = 'turn_tool_call_cap';
  expect(watch(diverse, { maxToolCallsPerTurn: 50 })).toEqual([51, cap]);
  expect(watch(diverse)).toEqual([1_001, cap]);
  expect(watch(diverse, { maxToolCallsPerTurn: 0 })).toBeUndefined();
  // The cap is checked outside the part that `skipLoopDetection` turns off.
  expect(watch(diverse, { maxToolCallsPerTurn: 50, skipLoopDetection: true })).toEqual([51, cap]);
});

test('a thought counts as the same whatever its case and its end', () => {
  const service = new LoopDetectionService(new Config());
  const start = 'x'.repeat(200);
  const think = (subject: string, end = '') =>
    service.addThought({ subject, description: `${start}${end}` });
  // The 200 characters of `start` fill the part of a description that is compared, so the ends `a`
  // and `b` fall away. Three equal thoughts in a row are needed: Other, Plan, plan don't match,
  // and PLAN then makes the third.
  expect([think('Plan'), think('Other'), think('Plan'), think(' plan', 'a')]).not.toContain(true);
  expect(think('PLAN', 'b')).toBe(true);
  service.reset('next');
  // Without the reset, the first of these would be the fourth equal thought in a row.
  expect([think('Plan'), think('Plan')]).toEqual([false, false]);
});
