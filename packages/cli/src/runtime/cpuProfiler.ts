// Records what a busy process does, from the start on or while it runs: `kill -USR1 <pid>` begins
// and ends a recording. Our listener also keeps Node.js from opening a debugger port on that signal.
import { lstatSync, mkdirSync, readdirSync, unlinkSync, writeFileSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import type { Session } from 'node:inspector/promises';
import { join, resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { registerCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

export type StartResult = { ok: true } | { ok: false; error: string };
export type StopResult = { ok: true; filePath: string } | { ok: false; error: string };

const SAMPLING_INTERVAL_US = 1_000;
const RATE_LIMIT_MS = 5_000;
const ESTIMATED_PROFILE_BYTES = 50 * 1_048_576;
const MIN_FREE_BYTES = 500 * 1_048_576;
const KEPT_PROFILES = 10;

/**
 * 'stopping' covers the waits inside `stopCpuProfile`, during which neither a new start nor
 * another stop is accepted.
 */
let state: 'idle' | 'recording' | 'stopping' = 'idle';
/**
 * Stays connected after a successful stop and serves the next recording. Only a failure drops it.
 */
let session: Session | undefined;
let initialized = false;
/** When the last profile was written, by absolute folder. */
const lastWriteByDir = new Map<string, number>();

export function initCpuProfiler(): void {
  if (initialized) return;
  initialized = true;
  // Windows has no such signal.
  if (process.platform !== 'win32') process.on('SIGUSR1', () => void handleSigusr1());
  // A recording that still runs at exit is written out. If that fails, nothing is reported, since
  // the callback is empty.
  registerCleanup(async () => {
    if (state === 'recording') await stopAndReport(() => {});
  });
  // The empty message keeps a successful start quiet; a failed one is still reported. Nobody waits
  // for it.
  if (process.env['TARN_CODE_CPU_PROFILE'] === '1') void startAndReport('');
}

/**
 * One signal does both jobs, by the current state. A signal that comes while a profile is being
 * written does nothing.
 */
export async function handleSigusr1(): Promise<void> {
  if (state === 'idle') {
    await startAndReport(`Recording started (PID ${process.pid}). Send SIGUSR1 again to stop.`);
  } else if (state === 'recording') {
    await stopAndReport(error => report(`Failed to stop: ${error}`));
  }
}

async function startAndReport(message: string): Promise<void> {
  const result = await startCpuProfile();
  if (!result.ok) report(`Failed to start: ${result.error}`);
  else if (message) report(message);
}

async function stopAndReport(onError: (error: string) => void): Promise<void> {
  const result = await stopCpuProfile();
  if (result.ok) report(`Profile written: ${result.filePath}`);
  else onError(result.error);
}

export async function startCpuProfile({
  samplingInterval = SAMPLING_INTERVAL_US,
}: {
  /** In microseconds. */
  samplingInterval?: number;
} = {}): Promise<StartResult> {
  if (state === 'recording') {
    return { ok: false, error: 'CPU profiling is already in progress.' };
  }
  if (state === 'stopping') {
    const error = 'CPU profiler is currently stopping. Please wait a moment and try again.';
    return { ok: false, error };
  }
  // Set before the first `await`: a second call that arrives while the session opens is refused
  // instead of starting a recording as well.
  state = 'recording';
  try {
    const profiler = await openSession();
    await profiler.post('Profiler.enable');
    await profiler.post('Profiler.setSamplingInterval', { interval: samplingInterval });
    await profiler.post('Profiler.start');
    return { ok: true };
  } catch (error) {
    // A half-configured session is not used again; the next start connects a new one.
    closeSession();
    state = 'idle';
    return { ok: false, error: getErrorMessage(error) };
  }
}

/** Ends the recording in any case; whether it is kept depends on time and space. */
export async function stopCpuProfile(): Promise<StopResult> {
  if (state !== 'recording' || !session) {
    return { ok: false, error: 'No CPU profile is being recorded.' };
  }
  state = 'stopping';
  try {
    const { profile } = await session.post('Profiler.stop');
    await session.post('Profiler.disable');
    // The `await` matters: without it a refused write would slip past the `catch`, and the state
    // would be idle before the file is there.
    return { ok: true, filePath: await writeProfile(JSON.stringify(profile)) };
  } catch (error) {
    closeSession();
    return { ok: false, error: getErrorMessage(error) };
  } finally {
    state = 'idle';
  }
}

async function writeProfile(profile: string): Promise<string> {
  const folder = resolve(Storage.getRuntimeBaseDir(), 'cpu-profiles');
  const now = Date.now();
  // Comes first, so that a refused profile touches neither the folder nor the disk check.
  enforceRateLimit(folder, now, RATE_LIMIT_MS);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  await checkDiskSpace(folder);
  // Windows allows no colons in file names: 2026-01-02T03:04:05.678Z becomes
  // 2026-01-02T03-04-05-678Z.
  const time = new Date(now).toISOString().replace(/[:.]/g, '-');
  const path = join(folder, `${FILE_PREFIX}${time}-${process.pid}${FILE_SUFFIX}`);
  writeFileSync(path, profile, { mode: 0o600 });
  // Noted only after the write, so a failed one doesn't make the next wait.
  lastWriteByDir.set(folder, now);
  cleanupOldProfiles(folder, KEPT_PROFILES);
  return path;
}

const FILE_PREFIX = 'tarn-code-cpu-';
const FILE_SUFFIX = '.cpuprofile';

/**
 * With a last write at 10,000 and a limit of 5,000, a call at 12,500 throws and names 3 seconds,
 * rounded up from 2.5. At 15,000 it passes. A limit of zero or less switches the check off.
 */
export function enforceRateLimit(folder: string, now: number, limitMs: number): void {
  const last = lastWriteByDir.get(resolve(folder));
  if (limitMs <= 0 || last === undefined || now - last >= limitMs) return;
  const seconds = Math.ceil((last + limitMs - now) / 1_000);
  throw new Error(`CPU profile rate limit: wait ${seconds}s before writing another profile.`);
}

/**
 * Throws unless 500 MiB would remain after a profile of 50 MiB, so 550 MiB must be free. If the
 * system can't tell, the profile is written anyway.
 */
export async function checkDiskSpace(folder: string): Promise<void> {
  let available: number;
  try {
    const { bavail, bsize } = await statfs(folder);
    available = bavail * bsize;
  } catch {
    report('Disk space check unavailable on this platform; skipping.');
    return;
  }
  if (available - ESTIMATED_PROFILE_BYTES < MIN_FREE_BYTES) {
    throw new Error(
      'Insufficient free disk space for CPU profile; skipping to avoid filling the disk.',
    );
  }
}

/** Deletes all but the newest profiles. */
export function cleanupOldProfiles(folder: string, keepCount: number): void {
  // Without this, a count of 0 would make `slice` below return every profile for deletion.
  if (keepCount < 1) return;
  const profiles = listProfiles(folder).map(name => ({
    name,
    time: readModificationTime(join(folder, name)),
  }));
  profiles.sort((a, b) => {
    const byTime = a.time === undefined || b.time === undefined ? 0 : b.time - a.time;
    // Newest first. Equal times, or a file whose time is unknown, fall back to the name in
    // descending order, which puts the later timestamp first.
    return byTime || (a.name < b.name ? 1 : -1);
  });
  for (const { name } of profiles.slice(keepCount)) {
    try {
      unlinkSync(join(folder, name));
    } catch {
      // Another process may have been quicker.
    }
  }
}

function listProfiles(folder: string): string[] {
  try {
    // Both ends of the name must match, so other files in the folder are never deleted.
    return readdirSync(folder).filter(
      name => name.startsWith(FILE_PREFIX) && name.endsWith(FILE_SUFFIX),
    );
  } catch {
    return [];
  }
}

function readModificationTime(path: string): number | undefined {
  // Undefined when the file has vanished since the folder was listed.
  return lstatSync(path, { throwIfNoEntry: false })?.mtimeMs;
}

async function openSession(): Promise<Session> {
  if (!session) {
    // Loaded on first use: a process that records nothing doesn't pay for the inspector.
    const { Session: InspectorSession } = await import('node:inspector/promises');
    session = new InspectorSession();
    session.connect();
  }
  return session;
}

function closeSession(): void {
  session?.disconnect();
  session = undefined;
}

function report(message: string): void {
  writeStderrLineSafe(`[cpu-profiler] ${message}`);
}
