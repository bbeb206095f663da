import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  commitUsageBeforeTranscriptDeletion,
  getUsageHistoryPath,
  loadUsageHistoryWithLive,
  prepareUsageBeforeTranscriptDeletion,
  summarizeTranscript,
} from './usageHistory.ts';

let home: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'usage-'));
  vi.stubEnv('TARN_HOME', home);
});

afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const timestamp = '2026-01-01T00:00:00.000Z';
const start = { sessionId: 's', cwd: '/p', timestamp };
const uiEvent = { 'event.name': 'tarn-code.api_response', model: 'm', output_token_count: 3 };
const figures = { type: 'system', subtype: 'ui_telemetry', systemPayload: { uiEvent }, timestamp };

test.each([
  ['nothing', [], undefined],
  ['no session', [{ cwd: '/p' }], undefined],
  ['no figures', [start], { sessionId: 's' }],
  [
    'figures of another session',
    [{ ...start, forkedFrom: {} }, { ...figures, forkedFrom: {} }, start],
    { sessionId: 's' },
  ],
  ['no time', [start, figures, { timestamp: 'x' }], { sessionId: 's' }],
  ['figures', [start, figures], { record: { project: '/p', models: { m: { outputTokens: 3 } } } }],
])('a transcript with %s', (_name, records, expected) => {
  const summary = summarizeTranscript(records);
  if (expected) expect(summary).toMatchObject(expected);
  else expect(summary).toBeUndefined();
  if (expected && !('record' in expected)) expect(summary).not.toHaveProperty('record');
});

test('a session is kept once', async () => {
  const path = join(home, 'transcript');
  writeFileSync(path, [start, figures, { timestamp }].map(it => JSON.stringify(it)).join('\n'));
  const one = await prepareUsageBeforeTranscriptDeletion(path);
  const two = await prepareUsageBeforeTranscriptDeletion(path);
  expect(one && commitUsageBeforeTranscriptDeletion(one)).toBe(true);
  expect(two && commitUsageBeforeTranscriptDeletion(two)).toBe(false);
  expect(await prepareUsageBeforeTranscriptDeletion(path)).toBeUndefined();
  expect(readFileSync(getUsageHistoryPath(), 'utf8').trim().split('\n')).toHaveLength(1);
});

test('a damaged record spoils no statistics', async () => {
  const usage = {
    requests: 1,
    inputTokens: 1,
    outputTokens: 1,
    thoughtsTokens: 0,
    cachedTokens: 0,
    totalTokens: 2,
    totalLatencyMs: 5,
  };
  const records = [
    { models: { m: null } },
    { models: { m: { ...usage, inputTokens: 'x' } } },
    { models: { m: usage }, timestamp: 1e300 },
    { models: { m: usage } },
  ].map((record, id) => ({ version: 1, sessionId: `damaged-${id}`, timestamp: 5, ...record }));
  mkdirSync(dirname(getUsageHistoryPath()), { recursive: true });
  writeFileSync(getUsageHistoryPath(), records.map(it => `${JSON.stringify(it)}\n`).join(''));
  const loaded = await loadUsageHistoryWithLive();
  expect(loaded.map(({ sessionId }) => sessionId)).toEqual(['damaged-3']);
});
