import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getLiveDiscoveryPath } from '../../utils/liveDiscoveryPath.ts';
import { assertSafeRecord, writeLiveDiscoveryFile } from './liveDiscovery.ts';

const record = {
  url: 'http://127.0.0.1:7420',
  protocolVersion: 1,
  pid: 7,
  instanceNonce: 'a'.repeat(32),
};
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'discovery-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test.each<[object, string | undefined]>([
  [{ url: 'http://127.9.9.9:1' }, undefined],
  [{ url: 'https://[::1]:1', token: 'x'.repeat(4096) }, undefined],
  [{ token: 'x'.repeat(4097) }, 'record is invalid'],
  [{ token: '' }, 'record is invalid'],
  [{ pid: 0 }, 'record is invalid'],
  [{ instanceNonce: '../x' }, 'record is invalid'],
  [{ url: 'nowhere' }, 'URL is invalid'],
  [{ url: 'http://0.0.0.0:1' }, 'must be a loopback'],
  [{ url: 'http://127.evil.example:1' }, 'must be a loopback'],
  [{ url: 'http://user@localhost:1' }, 'must be a loopback'],
])('%j: %s', (more, problem) => {
  const check = () => assertSafeRecord({ ...record, ...more });
  if (problem === undefined) check();
  else expect(check).toThrow(problem);
});

test('one daemon at a time is found, by its user alone', async () => {
  const base = join(root, 'new/home');
  const lease = await writeLiveDiscoveryFile(record, base);
  const other = { ...record, pid: 8 };
  await expect(writeLiveDiscoveryFile(other, base)).rejects.toThrow('belongs to');
  expect(JSON.parse(readFileSync(getLiveDiscoveryPath(base), 'utf8'))).toEqual(record);
  lease.release();
  (await writeLiveDiscoveryFile(other, base)).release();
  expect(JSON.parse(readFileSync(getLiveDiscoveryPath(base), 'utf8'))).toEqual(other);
});

test.each<[string, (folder: string) => void]>([
  [
    'can be read by others',
    folder => {
      mkdirSync(folder);
      chmodSync(folder, 0o755);
    },
  ],
  [
    'is not a real directory',
    folder => {
      mkdirSync(join(root, 'elsewhere'), { mode: 0o700 });
      symlinkSync(join(root, 'elsewhere'), folder);
    },
  ],
  [
    'is not a directory',
    folder => {
      mkdirSync(folder, { mode: 0o700 });
      writeFileSync(join(folder, '.daemon.lock'), '');
    },
  ],
])('a prepared folder that %s gets no token', async (problem, prepare) => {
  prepare(join(root, 'daemon'));
  await expect(writeLiveDiscoveryFile(record, root)).rejects.toThrow(problem);
  expect(existsSync(getLiveDiscoveryPath(root))).toBe(false);
});
