/** Of the sessions of one project, only the holder of this lock fires the project's tasks. */
import { mkdir, readFile, rm, stat, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { atomicWriteJSON } from '../utils/files/atomicWrite.ts';
import { withFileLock } from '../utils/files/fileLock.ts';
import { readMember } from '../utils/json/members.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { findOwner, getProcessPlace } from '../utils/process/processOwner.ts';
import { getCronTasksPath } from './scheduledTaskFile.ts';

function getLockPath(projectRoot: string): string {
  return join(dirname(getCronTasksPath(projectRoot)), 'scheduler.json');
}

/** False while another living session holds it. The holder calls it again and again, as a sign of life. */
export async function takeLock(
  projectRoot: string,
  sessionId: string,
  lockId: string,
): Promise<boolean> {
  const path = getLockPath(projectRoot);
  const holder = await readHolder(path);
  if (readMember(holder?.content, 'lockId') === lockId) {
    await utimes(path, new Date(), new Date()).catch(() => {});
    return true;
  }
  if (isAlive(holder)) return false;
  await mkdir(dirname(path), { recursive: true });
  return await withFileLock(path, async () => {
    if (isAlive(await readHolder(path))) return false;
    await atomicWriteJSON(path, { pid: process.pid, sessionId, lockId, place: getProcessPlace() });
    return true;
  });
}

/** Whatever goes wrong, the next one sees that this process is gone. */
export async function releaseLock(
  projectRoot: string,
  sessionId: string,
  lockId: string,
): Promise<void> {
  const path = getLockPath(projectRoot);
  const holder = (await readHolder(path))?.content;
  const isOwn =
    readMember(holder, 'pid') === process.pid &&
    readMember(holder, 'sessionId') === sessionId &&
    readMember(holder, 'lockId') === lockId;
  if (isOwn) await rm(path, { force: true }).catch(() => {});
}

interface Holder {
  content: unknown;
  seenAt: number;
}

async function readHolder(path: string): Promise<Holder | undefined> {
  try {
    const [text, { mtimeMs }] = await Promise.all([readFile(path, 'utf8'), stat(path)]);
    return { content: parseJson(text), seenAt: mtimeMs };
  } catch {
    return undefined;
  }
}

function isAlive(holder: Holder | undefined): boolean {
  const pid = readMember(holder?.content, 'pid');
  if (!holder || typeof pid !== 'number') return false;
  const owner = findOwner({ pid, place: String(readMember(holder.content, 'place')) });
  if (owner !== 'elsewhere') return owner === 'running';
  // Since then, the clock may have been put back.
  return Math.abs(Date.now() - holder.seenAt) < SILENCE_MS;
}

const SILENCE_MS = 60_000;
