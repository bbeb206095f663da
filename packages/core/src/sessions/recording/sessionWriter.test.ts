/*
 * Runs real Config objects against a temporary folder and reads the lock files and transcript they
 * leave there. The tests cover handing a session over, closing it during its start, being refused
 * the writer, and recording that begins unsaved and recovers. Sessions are opened through
 * activateChatRecording and ended through closeSessionWriter, after which the locks show how the
 * end went.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import type { ConfigParameters } from '../../config/parameters.ts';
import { Storage } from '../../config/storage/storage.ts';
import { SessionWriterConflictError, SessionWriterUnavailableError } from '../lock/writerErrors.ts';
import { SessionService } from '../store/sessionService.ts';
import { SessionWriterShutdownError } from './sessionWriter.ts';

/**
 * Shared by all configs here, so that two of them in one test compete for the same session. The
 * new folder for each test keeps the tests apart.
 */
const sessionId = randomUUID();
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-writer-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function createSession(parameters: ConfigParameters = {}): Config {
  const storage = new Storage(folder, folder);
  const config = new Config({ sessionId, targetDir: folder, storage, ...parameters });
  config.sessionService = new SessionService(folder, { runtimeBaseDir: folder });
  return config;
}

const readLocks = () => {
  const locks = join(folder, 'session-locks');
  return readdirSync(locks).map(name => JSON.parse(readFileSync(join(locks, name), 'utf8')).state);
};

test('only a session that may hand over leaves a proof for its successor', async () => {
  const first = createSession({ sessionWriterTakeoverPolicy: 'certified' });
  (await first.activateChatRecording())?.recordUserMessage('one');
  const closing = first.closeSessionWriter({ handoff: true });
  // The second call asks for no handoff, but the request of the first one stays in force and both
  // wait for the same run.
  await Promise.all([closing, first.closeSessionWriter()]);
  expect(readLocks()).toEqual(['sealed']);

  const second = createSession();
  (await second.activateChatRecording())?.recordUserMessage('two');
  expect(second.getResumedSessionData()?.conversation.messages).toHaveLength(1);
  // This session has no 'certified' policy, so its wish to hand over is ignored and the lock
  // disappears instead of being sealed.
  await second.closeSessionWriter({ handoff: true });
  expect(readLocks()).toEqual([]);
});

test('a session that ends while it starts leaves nothing behind', async () => {
  const config = createSession();
  const activation = config.activateChatRecording();
  // Attached before the close, so that the rejection has a handler by the time it happens.
  const outcome = expect(activation).rejects.toThrow(SessionWriterShutdownError);
  await config.closeSessionWriter();
  await outcome;
  // The start may end before the lock folder exists, and readLocks would throw on a missing one.
  expect(readdirSync(folder).includes('session-locks') ? readLocks() : []).toEqual([]);
});

test('whoever relies on the transcript learns that there is none', async () => {
  const holder = createSession();
  await holder.activateChatRecording();
  const editor = createSession({ experimentalZedIntegration: true });
  await expect(editor.activateChatRecording()).rejects.toThrow(SessionWriterConflictError);
  // A derived config is turned away before any state changes, so the holder can still close
  // normally afterwards.
  await expect(deriveConfig(holder).closeSessionWriter()).rejects.toThrow(
    SessionWriterUnavailableError,
  );
  await holder.closeSessionWriter();

  rmSync(join(folder, 'session-locks'), { recursive: true });
  // A plain file in place of the folder makes it impossible to create a lock in it.
  writeFileSync(join(folder, 'session-locks'), '');
  for (const parameters of [{ sessionOrigin: 'resumed' }, { sessionOrigin: 'chosen' }] as const) {
    await expect(createSession(parameters).activateChatRecording()).rejects.toThrow(
      SessionWriterUnavailableError,
    );
  }
});

test('a conversation that can not be saved from its start is saved once it can be', async () => {
  const obstacle = join(folder, 'session-locks');
  writeFileSync(obstacle, '');
  const unsaved = createSession();
  await unsaved.activateChatRecording();
  await unsaved.closeSessionWriter();

  const config = createSession();
  const recorder = await config.activateChatRecording();
  // splice empties the list while reading it, so the checks below see only later warnings.
  expect(config.warnings.splice(0)).toEqual([expect.stringContaining('is not saved')]);
  for (const text of ['one', 'two', 'three']) {
    expect(recorder?.isSaving).toBe(false);
    // Removed after the isSaving check and before assertCanStartTurn, so the third turn is the
    // first that can get the lock.
    if (text === 'three') rmSync(obstacle);
    expect(config.warnings).toEqual([]);
    await config.assertCanStartTurn();
    recorder?.recordUserMessage(text);
  }
  expect(config.warnings).toEqual([expect.stringContaining('saved again')]);
  await config.closeSessionWriter();
  expect(readLocks()).toEqual([]);
  const saved = await config.getSessionService()?.loadSession(sessionId);
  const texts = saved?.conversation.messages.map(it => it.message?.parts?.[0]?.text);
  // The first two messages were recorded while nothing could be saved, and they must still reach
  // the file in order.
  expect(texts).toEqual(['one', 'two', 'three']);
});
