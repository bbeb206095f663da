import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ToolResultDisplay } from '../base/toolTypes.ts';
import { ForegroundLimit } from './foregroundLimit.ts';
import { LiveDisplay } from './liveDisplay.ts';
import { isShellProgressData } from './shellDisplay.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('a silent command gives signs of life, and is announced to be stopped', () => {
  const shown: ToolResultDisplay[] = [];
  const limit = new ForegroundLimit(new AbortController().signal, 35_000);
  const live = new LiveDisplay(limit, display => shown.push(display));
  vi.advanceTimersByTime(20_000);
  expect(shown.map(isShellProgressData)).toEqual([true, true]);
  expect(shown[1]).toMatchObject({ elapsedMs: 20_000, totalLines: 0, totalBytes: 0 });
  vi.advanceTimersByTime(5_000);
  expect(JSON.stringify(shown[2])).toContain('Time is almost up');
  live.take({ type: 'data', chunk: 'late', totalLines: 1, totalBytes: 5 });
  expect(JSON.stringify(shown[3])).toMatch(/late.*Time is almost up/);
  expect(limit.signal.aborted).toBe(false);
  vi.advanceTimersByTime(10_000);
  expect(limit.signal.reason).toMatchObject({ name: 'TimeoutError' });
  live.stop();
  limit.release();
  expect(vi.getTimerCount()).toBe(0);
});
