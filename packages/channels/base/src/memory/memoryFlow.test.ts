/*
 * Runs the memory flow against a real temporary folder, with a telemetry export that keeps what it
 * is given. One fact is stored, then two looks are made, and both the prompt text and the recorded
 * figures are checked.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTelemetryExport } from '@tarn-code/core/telemetry/sdk/telemetrySdk';
import { createKeepingExport } from '@tarn-code/core/telemetry/testSession';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { MemoryFlow } from './memoryFlow.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'chat-memory-'));
});
afterEach(() => {
  // The export is shared by the whole process, so it is taken out again after each test.
  setTelemetryExport(undefined);
  rmSync(folder, { recursive: true });
});

test('messages that are read together get what bears on any of them, and each look is counted', async () => {
  const { sdk, kept } = createKeepingExport();
  setTelemetryExport(sdk);
  const flow = new MemoryFlow({
    locale: 'en',
    stateFolder: folder,
    askBack: async () => {},
    askBeside: async () => undefined,
    log() {},
  });
  const say = (text: string) => ({
    channelName: 'c',
    chatId: '1',
    senderId: '1',
    text,
    ...{ isGroup: false, isMentioned: false, isReplyToBot: false },
  });
  // Too long to be told in any case.
  await flow.remember(
    say(''),
    `The deployment is on Fridays${', and nobody is in the office'.repeat(3)}`,
  );
  // The fact has 28 + 3 × 29 = 115 code points, above the 80 up to which unrelated entries are
  // told, and shares no word with "Hello".
  expect(await flow.describeFor([say('Hello')])).toBeUndefined();
  const together = [say('Hello'), say('When is the deployment?')];
  expect(await flow.describeFor(together)).toContain('on Fridays');
  // The first look builds the index. Nothing changes the files before the second, which therefore
  // finds it in the cache.
  expect(kept.metrics).toMatchObject([
    ['chatRecall', { cache: 'miss', result: 'empty', selectedCount: 0 }],
    ['chatRecall', { cache: 'hit', result: 'selected', selectedCount: 1 }],
  ]);
});
