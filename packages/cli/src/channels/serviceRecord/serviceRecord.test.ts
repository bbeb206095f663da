/*
 * Checks the life of the record file: one writer wins, an outdated copy can't remove it, and dead
 * or foreign records are told apart. Before each test TARN_HOME is pointed at a fresh temporary
 * folder, and the folder is deleted afterwards, so the tests share no record.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  getServiceRecordPath,
  readServiceRecord,
  removeServiceRecord,
  type ServiceRecord,
  signalService,
  writeServiceRecord,
} from './serviceRecord.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'record-'));
  vi.stubEnv('TARN_HOME', home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

/**
 * Bypasses the lock and the conflict checks of `writeServiceRecord`, which would put its own
 * values in the record.
 */
function store(record: object): void {
  mkdirSync(dirname(getServiceRecordPath()), { recursive: true });
  writeFileSync(getServiceRecordPath(), JSON.stringify(record));
}

test('one service has the channels, and only its own record is removed', () => {
  const record = writeServiceRecord(['chat']);
  expect(readServiceRecord()).toEqual(record);
  expect(() => writeServiceRecord(['other'])).toThrow('started concurrently');
  // The pid and start token match, but `startedAt` differs, so the file has to stay.
  removeServiceRecord({ ...record, startedAt: 'earlier' });
  expect(readServiceRecord()).toEqual(record);
  removeServiceRecord(record);
  expect(readServiceRecord()).toBeUndefined();
});

test.runIf(process.platform === 'linux')(
  'the record of a dead service gives way, that of another boot does not',
  () => {
    const record = writeServiceRecord(['chat']);
    const [boot] = record.procStart?.split(':') ?? [];
    // The id belongs to another process by now.
    const dead: ServiceRecord = { ...record, procStart: `${boot}:1` };
    store(dead);
    // The pid is that of the test process itself, so a SIGKILL that got through would end the test
    // run.
    expect(signalService(dead, 'SIGKILL')).toBe('refused');
    expect(readServiceRecord()).toBeUndefined();
    expect(existsSync(getServiceRecordPath())).toBe(false);

    // A foreign record reads as none, yet its file stays and blocks the next writer.
    store({ ...record, procStart: 'another-boot:1' });
    expect(readServiceRecord()).toBeUndefined();
    expect(() => writeServiceRecord(['chat'])).toThrow('delete that file to start again');
  },
);
