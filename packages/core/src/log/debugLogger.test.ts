/*
 * Runs the logger against real files in a temporary home and reads back what landed there. A log
 * call only queues its line, so a test flushes before it reads a log. The session comes from the
 * async context of the call or else from the process-wide one, set to 'main' before each test.
 * Flushing doesn't wait for the alias, so the tests poll until it has changed.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Storage } from '../config/storage/storage.ts';
import { debugSessionContext, sessionIdContext } from '../runtime/asyncContexts.ts';
import {
  createDebugLogger,
  flushDebugLog,
  setDebugLogSession,
  setTraceContextReader,
} from './debugLogger.ts';

let home: string;
const logger = createDebugLogger('TEST');
const logOf = (session: string) => readFileSync(Storage.getDebugLogPath(session), 'utf8');
const latest = () => readlinkSync(join(home, 'debug', 'latest'));

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tarn-log-'));
  vi.stubEnv('TARN_HOME', home);
  vi.stubEnv('TARN_RUNTIME_DIR', undefined);
  vi.stubEnv('TARN_DEBUG_LOG_FILE', undefined);
  setDebugLogSession({ getSessionId: () => 'main' });
});

afterEach(async () => {
  // Has to come first, so that no waiting line is written while its folder is being removed.
  await flushDebugLog();
  setDebugLogSession(undefined);
  setTraceContextReader(undefined);
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

test('lines of a tight loop arrive in order, and no call touches the disk', async () => {
  for (let line = 0; line < 10_000; line++) logger.debug(`line ${line}.`);
  // The loop never yields, so the writer, which first awaits its folder, cannot have taken a line
  // yet.
  expect(existsSync(Storage.getDebugLogPath('main'))).toBe(false);
  await flushDebugLog();
  const numbers = [...logOf('main').matchAll(/^\S+Z \[DEBUG\] \[TEST\] line (\d+)\.$/gm)];
  expect(numbers.map(match => Number(match[1]))).toEqual([...Array(10_000).keys()]);
  expect(statSync(Storage.getDebugLogPath('main')).mode & 0o777).toBe(0o600);
});

test('each flow writes to the log of its own session, or to none', async () => {
  sessionIdContext.run('prompt', () => logger.info('from a prompt'));
  // False counts as a set value, so the lookup ends here and doesn't fall back to 'main'.
  debugSessionContext.run(false, () => {
    expect(logger.isEnabled()).toBe(false);
    logger.info('silent');
  });
  vi.stubEnv('TARN_DEBUG_LOG_FILE', 'off');
  logger.info('switched off');
  vi.stubEnv('TARN_DEBUG_LOG_FILE', undefined);
  await flushDebugLog();
  expect(logOf('prompt')).toContain('from a prompt');
  await vi.waitFor(() => expect(latest()).toBe('prompt.log'));
  // There is no main.log, so neither of the dropped lines has created a file.
  expect(readdirSync(join(home, 'debug')).sort()).toEqual(['latest', 'prompt.log']);
});

test('the alias follows the session, but no id that is not a plain file name', async () => {
  // A base name holds no slash, so the last id never matches its file name and the alias stays at
  // 'two.log'.
  for (const session of ['one', 'two', '../three']) {
    sessionIdContext.run(session, () => logger.info('x'));
    await flushDebugLog();
    if (session !== '../three') await vi.waitFor(() => expect(latest()).toBe(`${session}.log`));
  }
  expect(logOf('../three')).toContain('x');
  expect(latest()).toBe('two.log');
});

test('values that cannot be shown, colours and spans do no harm', async () => {
  setTraceContextReader(() => ({ traceId: 't1', spanId: 's1', traceFlags: 1 }));
  const hostile = {
    get [Symbol.toStringTag](): string {
      throw new Error('no name');
    },
  };
  // Values are joined with spaces and not formatted, so '%s' stays. Without a tag, the trace part
  // directly follows the level.
  createDebugLogger().error(
    '100%s',
    hostile,
    new Error('broken'),
    { a: [1] },
    '\x1b[31mred\x1b[0m',
  );
  await flushDebugLog();
  expect(logOf('main')).toMatch(
    /Z \[ERROR\] \[trace_id=t1 span_id=s1\] 100%s .*Error: broken\n.* { a: \[ 1 \] } red\n$/s,
  );
});

test('a folder that cannot be made, or is gone, is tried again', async () => {
  writeFileSync(join(home, 'debug'), 'in the way');
  logger.info('lost');
  await flushDebugLog();
  rmSync(join(home, 'debug'));
  logger.info('first');
  await flushDebugLog();
  expect(logOf('main')).toMatch(/first\n$/);

  // The folder still counts as created, so the next append fails and its line is lost. That
  // failure clears the record, and the line after it makes the folder again.
  rmSync(join(home, 'debug'), { recursive: true });
  logger.info('lost');
  await flushDebugLog();
  logger.info('second');
  await flushDebugLog();
  expect(logOf('main')).toMatch(/second\n$/);
});
