// Says which process on which machine runs a session, in a small file beside the transcript.
import { mkdir } from 'node:fs/promises';
import { hostname } from 'node:os';
import { dirname } from 'node:path';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readSidecar } from './readSidecar.ts';

export interface RuntimeStatusFields {
  sessionId: string;
  workDir: string;
  pid?: number;
  tarnVersion?: string;
}

export interface RuntimeStatus {
  sessionId: string;
  workDir: string;
  hostname: string;
  pid: number;
}

const SCHEMA_VERSION = 1;

/** Gives the path. */
export async function writeRuntimeStatus(
  path: string,
  { sessionId, workDir, pid = process.pid, tarnVersion }: RuntimeStatusFields,
): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await atomicWriteJSON(path, {
    schema_version: SCHEMA_VERSION,
    pid,
    session_id: sessionId,
    work_dir: workDir,
    hostname: hostname(),
    started_at: Date.now() / 1000,
    tarn_version: tarnVersion ?? null,
  });
  return path;
}

/** Null when there is no file, or none that makes sense. */
export async function readRuntimeStatus(
  path: string,
  signal?: AbortSignal,
): Promise<RuntimeStatus | null> {
  const value: Record<string, unknown> = Object(await readSidecar(path, signal));
  const { session_id: sessionId, work_dir: workDir, hostname: host, pid } = value;
  if (typeof sessionId !== 'string' || typeof workDir !== 'string') return null;
  if (typeof host !== 'string' || !Number.isSafeInteger(pid) || Number(pid) <= 0) return null;
  return { sessionId, workDir, hostname: host, pid: Number(pid) };
}
