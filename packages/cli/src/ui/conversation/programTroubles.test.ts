/*
 * Runs `showProgramTroubles` with a real configuration and its memory monitor, and with a history
 * that merely notes type and text. App events and fruitless clean-ups go in, the noted lines come
 * out, and after `stop` nobody may listen any more.
 */
import { Config } from '@tarn-code/core/config/config';
import { DEFAULT_MEMORY_PRESSURE_CONFIG } from '@tarn-code/core/runtime/memoryPressure/memoryPressureConfig';
import { expect, test } from 'vitest';
import { appEvents } from '../../runtime/appEvents.ts';
import type { InterfaceSession } from './interfaceSession.ts';
import { showProgramTroubles } from './programTroubles.ts';

test('an error of the program comes with its log, and a full memory with a way out', () => {
  const config = new Config({
    sessionId: 'abc',
    memoryPressureConfig: DEFAULT_MEMORY_PRESSURE_CONFIG,
  });
  const shown: string[] = [];
  const history = {
    addItem: ({ type, text }: { type: string; text: string }) => shown.push(`${type} ${text}`),
  };
  const session = { history, starting: { config } } as unknown as InterfaceSession;
  const stop = showProgramTroubles(session);

  appEvents.emit('log-error', 'It broke.');
  appEvents.emit('open-debug-console');
  // Emptying the list here lets the checks below see just what the memory brings.
  expect(shown.splice(0)).toEqual(['error It broke.', expect.stringMatching(/^info .*abc/)]);

  const monitor = config.getMemoryPressureMonitor()!;
  const clearUp = (level: 'soft' | 'critical') =>
    monitor.logCleanupResult(100, 100, monitor.recommendCleanup(level));
  // Three in a row would be enough for a warning, so it is the soft level that must keep the list
  // empty.
  for (let count = 0; count < 3; count++) clearUp('soft');
  expect(shown).toEqual([]);
  monitor.resetForNewSession();
  for (let count = 0; count < 5; count++) clearUp('critical');
  expect(shown).toEqual([expect.stringMatching(/^warning .*tarn --resume/)]);

  stop();
  // `emit` gives false when an event has no listener left.
  expect(appEvents.emit('log-error', 'Later.')).toBe(false);
});
