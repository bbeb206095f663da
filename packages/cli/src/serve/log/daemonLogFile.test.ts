import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { getProcessPlace } from '@tarn-code/core/utils/process/processOwner';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openDaemonLogFile } from './daemonLogFile.ts';
import { buildDaemonFileLogLine, capUtf8Record } from './daemonLogRecord.ts';

let root: string;
let daemonDir: string;
const warnings: string[] = [];
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'daemon-log-'));
  daemonDir = join(root, 'daemon');
  warnings.length = 0;
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const policy = { maxBytes: 20_000, maxRecordBytes: 10_000 };
const openLog = () =>
  openDaemonLogFile({ daemonDir, policy, warn: message => warnings.push(message) });
const tell = (message: string, fields = {}) => ({
  level: 'INFO' as const,
  message,
  fields,
  time: new Date(0),
});
/** The numbers that were told, of all files of one log. */
const readNumbers = (folder: string) => {
  const archives = existsSync(join(folder, 'archive')) ? readdirSync(join(folder, 'archive')) : [];
  const paths = archives
    .sort((a, b) => Number(a.split('.')[1]) - Number(b.split('.')[1]))
    .map(name => join(folder, 'archive', name));
  const text = [...paths, join(folder, 'daemon.log')].map(path => readFileSync(path, 'utf8'));
  return text
    .join('')
    .trimEnd()
    .split('\n')
    .map(line => Number(/ n(\d+)$/.exec(line)?.[1]));
};

test('daemons that share a folder mix and lose no line, and the next one takes over what a dead one leaves', async () => {
  const logs = [await openLog(), await openLog(), await openLog()];
  for (let n = 0; n < 600; n++) for (const log of logs) log.write(tell(`n${n}`));
  await Promise.all(logs.map(log => log.close()));
  expect(logs.map(log => log.getStatus().mode)).toEqual(['active', 'fallback', 'fallback']);
  for (const log of logs) {
    expect(readNumbers(join(log.getStatus().path, '..'))).toEqual(
      Array.from({ length: 600 }, (_, n) => n),
    );
  }
  expect(readlinkSync(join(daemonDir, 'latest'))).toBe('daemon.log');
  expect(readdirSync(join(daemonDir, 'archive')).length).toBeGreaterThan(1);

  // A killed owner leaves its lock and half a record.
  mkdirSync(join(daemonDir, '.daemon.lock'));
  const owner = { pid: 2 ** 22 + 1, place: getProcessPlace(), token: 'x' };
  writeFileSync(join(daemonDir, '.daemon.lock/owner.json'), JSON.stringify(owner));
  writeFileSync(join(daemonDir, 'daemon.log'), 'half a rec');
  const next = await openLog();
  next.write(tell('n1'));
  await next.close();
  expect(next.getStatus().mode).toBe('active');
  expect(readFileSync(join(daemonDir, 'daemon.log'), 'utf8')).toMatch(/^half a rec\n1970.* n1\n$/);
});

test.each<[string, () => void, boolean]>([
  ['a link', () => symlinkSync(root, daemonDir), true],
  ['a file', () => writeFileSync(daemonDir, ''), true],
  ['removed while it runs', () => {}, false],
])('a folder that is %s costs one warning at most', async (_name, prepare, isLost) => {
  prepare();
  const log = await openLog();
  log.write(tell('n1'));
  await log.flush();
  rmSync(daemonDir, { recursive: true, force: true });
  if (isLost) writeFileSync(daemonDir, '');
  log.write(tell('n2'));
  log.write(tell('n3'));
  await log.close();
  expect(warnings).toHaveLength(isLost ? 1 : 0);
  expect(log.getStatus().lostRecords > 0).toBe(isLost);
  if (!isLost) expect(readNumbers(daemonDir)).toEqual([2, 3]);
});

test('nothing in a record can look like another one, and secrets stay out of the file', async () => {
  const forged = 'a\n2026-01-01T00:00:00.000Z [ERROR] [DAEMON] forged';
  const error = new Error(forged);
  const fields = { workspaceCwd: forged, runId: 'mine', zeta: 1, alpha: { b: '\r' }, error };
  const line = buildDaemonFileLogLine(tell(forged, fields), 'run', 7);
  expect(line.split('\n').filter(each => /^\d{4}-/.test(each))).toHaveLength(1);
  expect(line).toMatch(/runId=run pid=7 workspaceCwd=a\\n2026.* alpha=.* zeta=1 a\\n/);

  const log = await openLog();
  log.write(tell('asked', { url: 'https://user:hunter2@host/?api_key=abcdef' }));
  await log.close();
  const text = readFileSync(join(daemonDir, 'daemon.log'), 'utf8');
  expect(text).toContain('host');
  expect(text).not.toMatch(/hunter2|abcdef/);
});

test.each([
  ['short', 100, 'short'],
  ['ä'.repeat(50), 100, 'ä'.repeat(50)],
  [`${'ä'.repeat(50)}x`, 100, `${'ä'.repeat(34)}\n[truncated originalBytes=101]\n`],
  ['x'.repeat(50), 10, '[truncated'],
])('%j within %i bytes', (record, limit, expected) => {
  expect(capUtf8Record(record, limit)).toBe(expected);
});
