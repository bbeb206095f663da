/** Runs without a screen often end within seconds: they only tidy up what they write themselves. */
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { sessionIdContext } from '@tarn-code/core/runtime/asyncContexts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getOpenAILogsMarkerPath, JOB_INTERVAL_MS } from './markers.ts';
import {
  getOpenAILogCleanupTarget,
  type OpenAILogCleanupTarget,
  runOpenAILogCleanup,
} from './requestLogCleanup.ts';

interface HeadlessJob {
  target: OpenAILogCleanupTarget;
  markerPath: string;
  /**
   * True from the push until the worker takes the job out, so a job stands in the queue at most
   * once.
   */
  isQueued: boolean;
  /** A program may drive its session for days. */
  timer?: NodeJS.Timeout;
}

/**
 * By log folder: a second start for the same folder changes nothing, even with other settings.
 */
const jobs = new Map<string, HeadlessJob>();
const queue: HeadlessJob[] = [];
let running: AbortController | undefined;
let worker: Promise<void> | undefined;
/**
 * Set once and never cleared. Its presence turns away later starts and timers, and its value is
 * the promise that repeated stops share.
 */
let stopped: Promise<void> | undefined;

export function startNonInteractiveOpenAILogHousekeeping(
  config: Config,
  settings: LoadedSettings,
): void {
  if (stopped) return;
  // The promises and timers begun here outlive the call, and would otherwise carry the caller's
  // session id along.
  sessionIdContext.exit(() => {
    try {
      const target = getOpenAILogCleanupTarget(config, settings);
      if (!target || jobs.has(target.logDir)) return;
      const markerPath = getOpenAILogsMarkerPath(Storage.getGlobalTarnDir(), target.logDir);
      const job: HeadlessJob = { target, markerPath, isQueued: false };
      jobs.set(target.logDir, job);
      enqueueNonInteractiveJob(job);
    } catch (error) {
      logger.warn('failed to start non-interactive OpenAI log cleanup; skipping', error);
    }
  });
}

function enqueueNonInteractiveJob(job: HeadlessJob): void {
  if (stopped || job.isQueued) return;
  job.isQueued = true;
  queue.push(job);
  startNonInteractiveWorker();
}

function startNonInteractiveWorker(): void {
  if (stopped || worker || queue.length === 0) return;
  // One worker at a time. A job queued while the last one is winding down finds `worker` still set
  // and starts nothing, so the second start below picks it up. The same start takes up what is
  // left in the queue when a cleanup throws and ends the loop.
  worker = drainNonInteractiveQueue()
    .catch(error => logger.warn('non-interactive OpenAI log worker failed', error))
    .finally(() => {
      worker = undefined;
      startNonInteractiveWorker();
    });
}

async function drainNonInteractiveQueue(): Promise<void> {
  for (let job = queue.shift(); job; job = queue.shift()) {
    const current = job;
    current.isQueued = false;
    running = new AbortController();
    try {
      await runOpenAILogCleanup(current.target, current.markerPath, running.signal);
    } finally {
      running = undefined;
      // Reached after a failure too, so a failed cleanup gets its next turn after the same
      // interval. The timer alone doesn't keep the process alive.
      if (!stopped) {
        current.timer = setTimeout(() => enqueueNonInteractiveJob(current), JOB_INTERVAL_MS);
        current.timer.unref();
      }
    }
  }
}

/** Final for this process. A run does not wait for its tidying longer than a moment. */
export function stopNonInteractiveOpenAILogHousekeeping(): Promise<void> {
  // `stop()` runs up to its first `await` before the assignment. The aborted worker goes on only
  // after that, so it already sees `stopped` and sets no new timer.
  stopped ??= stop();
  return stopped;
}

async function stop(): Promise<void> {
  for (const job of jobs.values()) clearTimeout(job.timer);
  queue.length = 0;
  running?.abort();
  let timer: NodeJS.Timeout | undefined;
  const graceOver = new Promise<void>(resolve => {
    timer = setTimeout(resolve, NON_INTERACTIVE_STOP_GRACE_MS);
  });
  // Without a worker the race ends at once. A cleanup that is slow to heed the abort holds up the
  // end for 2,000 ms at most.
  await Promise.race([worker, graceOver]);
  clearTimeout(timer);
  jobs.clear();
}

const NON_INTERACTIVE_STOP_GRACE_MS = 2_000;

const logger = createDebugLogger('HOUSEKEEPING');
