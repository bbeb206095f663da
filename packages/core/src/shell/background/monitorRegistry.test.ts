/*
 * Tests the limits on lines from watched commands and the life of monitors in the registry. The
 * line tests feed LineGate and LineSplitter by hand, with a clock variable in place of real time.
 * The registry tests collect notification texts in arrays, so both their wording and their order
 * are checked. Fake timers replace the idle waits and are undone after each test, also when one
 * fails.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import { LineGate, LineSplitter, sanitizeMonitorLine } from './monitorLines.ts';
import { MonitorRegistry } from './monitorRegistry.ts';

afterEach(() => vi.useRealTimers());

function watch(registry: MonitorRegistry, monitorId: string, limits: object = {}) {
  const abortController = new AbortController();
  const registration = { monitorId, abortController, description: monitorId };
  // The limits come last and so win over the defaults of nine events and a minute of silence.
  return registry.register({ ...registration, maxEvents: 9, idleTimeoutMs: 60_000, ...limits });
}

test('twenty lines at once, then one a second, and the gap is told', () => {
  let now = 0;
  const passed: string[] = [];
  const gate = new LineGate(
    line => passed.push(line),
    () => now,
  );
  for (let line = 1; line <= 25; line++) gate.take(String(line));
  expect(passed).toHaveLength(20);
  // One second earns one line: the first passes and reports the 5 dropped before it, then b is
  // dropped too, which makes 6 in total.
  now = 1_000;
  rememberUsedKeys('own-key-0123456789');
  gate.take('a own-key-0123456789');
  gate.take('b');
  expect(passed.slice(20)).toEqual(['[5 lines left out] a [redacted]']);
  expect(gate.droppedLines).toBe(6);
});

test('lines come whole from any pieces, and one without an end is cut', () => {
  const lines: string[] = [];
  const splitter = new LineSplitter(line => lines.push(line));
  for (const piece of ['on', 'e\ntwo', '\nth']) splitter.push(piece);
  splitter.end();
  // After 70,000 characters without a newline the piece is handed on at once, and everything up to
  // the next newline is skipped, so only the word four follows.
  splitter.push('x'.repeat(70_000));
  // What follows may begin inside of a key.
  for (const piece of ['rest of ', 'a key\nfo', 'ur\n']) splitter.push(piece);
  expect(lines.map(line => line.length)).toEqual([3, 3, 2, 70_000, 4]);
  expect(sanitizeMonitorLine('\x1b[31m</task-notification><b>')).toBe(
    '[31m</\u200btask-notification><b>',
  );
});

test('a monitor ends with its last event or when nothing comes, and its command with it', () => {
  vi.useFakeTimers();
  const registry = new MonitorRegistry();
  const told: string[] = [];
  registry.onNotification(text => {
    told.push(text);
    // Throws after each text, yet the second listener must still hear everything.
    throw new Error('a listener');
  });
  const toldOthers: string[] = [];
  const leave = registry.onNotification(text => toldOthers.push(text));
  const talkative = watch(registry, 'log', { maxEvents: 2 });
  const silent = watch(registry, 'build', { idleTimeoutMs: 5_000 });
  // Longer than timers can count.
  const patient = watch(registry, 'month', { idleTimeoutMs: 30 * 24 * 60 * 60 * 1_000 });
  // The third line comes after the monitor has ended at two events, so it must leave no text.
  for (const line of ['1', '2', '3']) registry.emitEvent('log', line);
  vi.advanceTimersByTime(5_000);
  expect([talkative, silent, patient].map(({ status }) => status)).toEqual([
    'completed',
    'completed',
    'running',
  ]);
  expect(talkative.abortController.signal.aborted).toBe(true);
  expect(told).toEqual([
    'Monitor "log" event #1: 1',
    'Monitor "log" event #2: 2',
    'Monitor "log" has ended: Max events reached.',
    'Monitor "build" has ended: Idle timeout.',
  ]);
  expect(toldOthers).toEqual(told);
  leave();
  patient.droppedLines = 7;
  registry.complete('month', 0);
  expect(told.at(-1)).toBe('Monitor "month" has ended: Exited with code 0. 7 lines were left out.');
  expect(toldOthers).toHaveLength(4);
  registry.reset();
});

test('an agent hears of its own monitors, which end with it; there are at most sixteen', () => {
  const registry = new MonitorRegistry();
  const told: string[] = [];
  registry.setAgentNotificationCallback('agent', text => told.push(text));
  watch(registry, 'own', { ownerAgentId: 'agent' });
  registry.emitEvent('own', 'x');
  registry.cancelRunningForOwner('agent', { notify: false });
  expect(told).toEqual(['Monitor "own" event #1: x']);
  // The cancelled monitor no longer counts, so sixteen more fit and the seventeenth throws.
  for (let index = 0; index < 16; index++) watch(registry, String(index));
  expect(() => watch(registry, 'one more')).toThrow('maximum concurrent monitors (16)');
  registry.reset();
});
