/*
 * Pins down how figures from an agent are checked and renamed. A heap report with a surplus member
 * passes without it, while one bad count or too many space names rejects the whole report.
 * Durations are judged key by key instead, and those that pass become attributes of a group.
 */
import { expect, test } from 'vitest';
import { addDurationAttributes, readChildHeapReport, readDurations } from './childReports.ts';

const report = {
  peakOldGenerationBytes: 1,
  peakLiveSetBytes: 2,
  peakTotalHeapBytes: 3,
  majorGcCount: 0,
  majorGcMs: 4.5,
  unclassifiedSpaceNames: ['new_space'],
};

test('a report with anything wrong is dropped whole', () => {
  expect(readChildHeapReport({ ...report, more: 1 })).toEqual(report);
  expect(readChildHeapReport({ ...report, majorGcCount: -1 })).toBeUndefined();
  const names = Array.from({ length: 17 }, () => 'a');
  expect(readChildHeapReport({ ...report, unclassifiedSpaceNames: names })).toBeUndefined();
  expect(readChildHeapReport('report')).toBeUndefined();
});

test('durations become attributes', () => {
  const { values, complete } = readDurations({ queueWaitMs: 5, unattributedMs: 1, x: '1' }, [
    'queueWaitMs',
    'unattributedMs',
    'x',
  ]);
  // The text '1' is no number, so `x` is missing from `values` while the other two keys stay.
  expect(complete).toBe(false);
  const attributes = {};
  for (const group of ['phase', 'other']) addDurationAttributes(attributes, group, values);
  expect(attributes).toEqual({
    'tarn-code.daemon.phase.queue_wait_ms': 5,
    'tarn-code.daemon.other.queue_wait_ms': 5,
    'tarn-code.daemon.other.unattributed_ms': 1,
  });
});
