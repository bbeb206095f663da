/*
 * Exercises the usage history on real files: every test gets a fresh temporary home, so the
 * records of one test can't show up in another. Most tests write through the same path as the
 * program, wait until the append has finished and then query the file. The rest check period
 * values, the throttled failure message and the escaping of CSV fields.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runExitCleanup } from '../../runtime/exitCleanup.ts';
import { ApiResponseEvent } from '../events/conversationEvents.ts';
import { createTestSession } from '../testSession.ts';
import {
  getTokenUsageFilePath,
  logTokenUsageWriteFailure,
  normalizePeriodValue,
  queryTokenUsage,
  recordTokenUsage,
} from './tokenUsage.ts';
import { csvEscape, formatTokenUsageSummaryAsCsv } from './tokenUsageCsv.ts';

const config = createTestSession();
let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-usage-'));
  vi.stubEnv('TARN_HOME', home);
});

afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true, force: true });
});

async function report(model: string, tokens: number, subagent?: string): Promise<void> {
  // Fractions test the rounding: 1.4 output tokens are stored as 1, and the 9.6 ms above all
  // become 10.
  const usage = { promptTokenCount: tokens, candidatesTokenCount: 1.4 };
  const event = new ApiResponseEvent('r', model, 9.6, 'p', '', usage, undefined, subagent);
  recordTokenUsage(config, event);
  // The append runs in the background. The cleanup waits for it, so a query after this line finds
  // the record.
  await runExitCleanup();
}

test('sums up today, the largest group first', async () => {
  await report('small', 10);
  await report('large', 100, 'explore');
  await report('small', 20);

  const summary = await queryTokenUsage({ period: 'day' });
  // Input is 10 + 100 + 20, and each of the three answers adds 1 output token and 10 ms. No total
  // is reported, so it comes from the parts: 130 + 3.
  expect(summary.totals).toEqual({
    requests: 3,
    inputTokens: 130,
    outputTokens: 3,
    cachedTokens: 0,
    thoughtsTokens: 0,
    totalTokens: 133,
    apiDurationMs: 30,
  });
  // Tokens decide, not requests: 101 in one request come before 11 + 21 = 32 in two.
  expect(summary.byModel.map(({ key, requests }) => [key, requests])).toEqual([
    ['large', 1],
    ['small', 2],
  ]);
  expect(summary.byAuthType).toMatchObject([{ authType: 'unknown', requests: 3 }]);
  expect(summary.bySource).toMatchObject([{ source: 'explore' }, { source: 'main' }]);
  // A month without a file gives empty groups, not an error.
  expect((await queryTokenUsage({ period: 'month', value: '2001-01' })).byModel).toEqual([]);
});

test('goes on recording after somebody has cleaned the folder away', async () => {
  await report('m1', 10);
  // This takes the record of m1 with it, so only m2 can be found afterwards.
  rmSync(join(home, 'usage'), { recursive: true });
  await report('m2', 10);
  expect((await queryTokenUsage({ period: 'month' })).byModel).toMatchObject([{ model: 'm2' }]);
});

test('passes over what is no record, or one of a newer version', async () => {
  await report('m1', 10);
  const path = getTokenUsageFilePath(normalizePeriodValue('month'));
  const record = JSON.parse(readFileSync(path, 'utf8'));
  // Only the first of five lines counts: 0 and 2 lie outside the known versions, '1' is a string,
  // and the last has no members at all.
  const lines = [record, ...[0, '1', 2].map(schemaVersion => ({ ...record, schemaVersion })), {}];
  writeFileSync(path, lines.map(line => JSON.stringify(line)).join('\n'));
  expect((await queryTokenUsage({ period: 'day' })).totals.requests).toBe(1);
});

test.each([
  ['day', '2024-02-29', '2024-02-29'],
  ['month', ' 2024-05 ', '2024-05'],
  ['day', '2023-02-29', undefined],
  ['day', '2024-04-31', undefined],
  ['day', '2024-1-05', undefined],
  ['month', '2024-13', undefined],
  ['month', '2024-05-01', undefined],
] as const)('%s %j', (period, value, normalised) => {
  if (normalised) expect(normalizePeriodValue(period, value)).toBe(normalised);
  else expect(() => normalizePeriodValue(period, value)).toThrow(`Invalid ${period} value`);
});

test('tells of lost records once a minute for each reason', () => {
  // The fake clock also drives Date.now, which the cooldown reads.
  vi.useFakeTimers();
  const print = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  const full = Object.assign(new Error('disk full'), { code: 'ENOSPC' });
  logTokenUsageWriteFailure(full);
  logTokenUsageWriteFailure(full);
  // ENOENT never reaches stderr, so it must be missing from the output below.
  logTokenUsageWriteFailure(Object.assign(new Error('gone'), { code: 'ENOENT' }));
  // One millisecond past the cooldown, because a gap of exactly 60,000 still suppresses.
  vi.advanceTimersByTime(60_001);
  logTokenUsageWriteFailure(full);
  expect(print.mock.calls.map(([text]) => text)).toEqual([
    '[token-usage] Write failed (ENOSPC): disk full\n',
    '[token-usage] Write failed (ENOSPC): disk full (1 similar suppressed since last log)\n',
  ]);
});

test('gives the summary as CSV', async () => {
  const empty = formatTokenUsageSummaryAsCsv(
    await queryTokenUsage({ period: 'month', value: '2024-05' }),
  );
  expect(empty.split('\n').slice(1)).toEqual(['month,2024-05,total,total,,,,0,0,0,0,0,0,0']);
  await report('a,b', 10);
  const csv = formatTokenUsageSummaryAsCsv(await queryTokenUsage({ period: 'month' }));
  // The header, the total and one row for each of the four groupings.
  expect(csv.split('\n')).toHaveLength(6);
  expect(csv).toContain(',model,"a,b","a,b",,,1,10,');
});

test.each([
  ['=2+3', "'=2+3"],
  ['  -x', "'  -x"],
  ['\tx', "'\tx"],
  ['say "x"', '"say ""x"""'],
  [undefined, ''],
  [12, '12'],
])('escapes %j', (value, field) => {
  expect(csvEscape(value)).toBe(field);
});
