/** Deletes by age what sessions leave behind, while the user does something else. */
import { existsSync, lstatSync, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { listBackgroundWork } from '@tarn-code/core/agents/background/backgroundWork';
import type { Config } from '@tarn-code/core/config/config';
import { getProjectHash, isProjectHash, Storage } from '@tarn-code/core/config/storage/storage';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { FILE_HISTORY_DIR } from '@tarn-code/core/sessions/fileHistory/backups';
import { getSessionLockPath } from '@tarn-code/core/sessions/lock/lockFiles';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { listLiveSessions } from '@tarn-code/core/sessions/sidecars/sessionRegistry';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import type { LoadedSettings } from '../config/settings/settings.ts';
import {
  DAY_MS,
  getMarkerPath,
  getOpenAILogsMarkerPath,
  needsCatchUp,
  runThrottledOnce,
} from './markers.ts';
import { msSinceLastInteraction } from './noteInteraction.ts';
import { getCutoffDate, removeOldFiles } from './oldFiles.ts';
import {
  getOpenAILogCleanupTarget,
  hasOpenAILogs,
  runOpenAILogCleanup,
} from './requestLogCleanup.ts';
import { sweepOldSessionDirs } from './sessionDirSweep.ts';
import { cleanupOldToolResults } from './toolResultCleanup.ts';

const STARTUP_DELAY_MS = 10 * 60_000;
const STARTUP_DELAY_CATCHUP_MS = 30_000;
const RECURRING_INTERVAL_MS = 6 * 60 * 60_000;
/** Below the delay of a catch-up: loading counts as activity, and would put every first pass off. */
const RECENT_INTERACTION_MS = 20_000;

const FILE_HISTORY_MARKER = 'file-history';

/** Gives a function that ends the schedule. */
export async function startHousekeeping(
  config: Config,
  settings: LoadedSettings,
): Promise<() => void> {
  const stopping = new AbortController();
  const delay = await getFirstPassDelay(config, settings);
  scheduleNextPass(config, settings, delay, stopping.signal);
  return () => stopping.abort();
}

export async function getFirstPassDelay(config: Config, settings: LoadedSettings): Promise<number> {
  const home = Storage.getGlobalTarnDir();
  const target = getOpenAILogCleanupTarget(config, settings);
  const markers = [getMarkerPath(home, FILE_HISTORY_MARKER)];
  if (target && hasOpenAILogs(target)) markers.push(getOpenAILogsMarkerPath(home, target.logDir));
  const overdue = await Promise.all(markers.map(needsCatchUp));
  return overdue.includes(true) ? STARTUP_DELAY_CATCHUP_MS : STARTUP_DELAY_MS;
}

function scheduleNextPass(
  config: Config,
  settings: LoadedSettings,
  delay: number,
  signal: AbortSignal,
): void {
  if (signal.aborted) return;
  const timer = setTimeout(() => void runPass(config, settings, signal), delay);
  timer.unref();
  signal.addEventListener('abort', () => clearTimeout(timer), { once: true });
}

export async function runPass(
  config: Config,
  settings: LoadedSettings,
  signal: AbortSignal = new AbortController().signal,
): Promise<void> {
  if (msSinceLastInteraction() < RECENT_INTERACTION_MS) {
    logger.debug('user active, deferring 10 min');
    return scheduleNextPass(config, settings, STARTUP_DELAY_MS, signal);
  }
  try {
    await runHousekeeping(config, settings);
  } catch (error) {
    logger.warn('housekeeping pass failed; will retry next cycle', error);
  }
  scheduleNextPass(config, settings, RECURRING_INTERVAL_MS, signal);
}

interface Surroundings {
  config: Config;
  settings: LoadedSettings;
  tarnHome: string;
  /** This session's id is among them. */
  runningSessionIds: ReadonlySet<string>;
  /**
   * When the oldest conversation began that goes on in a project, by the name of its folders. Nothing when
   * none does.
   */
  findBusySince(project: string): number | undefined;
}

/** Each job has a marker of its own, by its name. What is new to be tidied needs a row here. */
const JOBS: Record<string, (surroundings: Surroundings) => Promise<unknown>> = {
  [FILE_HISTORY_MARKER]: ({ tarnHome, runningSessionIds }) =>
    sweepOldSessionDirs(join(tarnHome, FILE_HISTORY_DIR), {
      cutoffDate: getCutoffDate(30),
      excludeSessionIds: {
        has: id =>
          runningSessionIds.has(id) ||
          existsSync(getSessionLockPath(Storage.getRuntimeBaseDir(), id)),
      },
    }),

  'tool-results': ({ config, findBusySince }) => {
    const folder = Storage.getGlobalTempDir();
    const outputs = new Set(listBackgroundWork(config).map(({ outputFile }) => outputFile));
    const isKept = (file: string) => {
      const [project = ''] = relative(folder, file).split(sep);
      // Users may choose where these folders lie, and then their own may lie beside them.
      if (!isProjectHash(project)) return true;
      if (outputs.has(file)) return true;
      const since = findBusySince(project);
      if (since === undefined) return false;
      // A command of another session may still run when its name says that it went on in the background.
      // All else is known to the conversation in which it was written.
      return basename(file).startsWith('shell-') || wasWrittenSince(file, since);
    };
    return cleanupOldToolResults(folder, 7 * DAY_MS, isKept);
  },

  'debug-logs': ({ runningSessionIds }) => {
    const isOldLog = (name: string) => {
      const sessionId = name.replace(/\.log$/, '');
      return sessionId !== name && isValidSessionId(sessionId) && !runningSessionIds.has(sessionId);
    };
    return removeOldFiles(Storage.getGlobalDebugDir(), isOldLog, getCutoffDate(14));
  },

  /** Copies in which sessions worked ahead that were killed. */
  overlays: async () => {
    const { removeAbandonedOverlays } = await import(
      '@tarn-code/core/engine/speculation/overlayFileSystem'
    );
    await removeAbandonedOverlays();
  },

  /** What containers have left whose `tarn` was killed. */
  sandboxes: async () => {
    const { recoverSandboxStates } = await import('../sandbox/sandboxState.ts');
    recoverSandboxStates();
  },

  updates: async () => {
    const { removeLeftoversOfUpdates } = await import('../updates/updateLeftovers.ts');
    await removeLeftoversOfUpdates();
  },
};

function wasWrittenSince(file: string, time: number): boolean {
  const status = lstatSync(file, { throwIfNoEntry: false });
  return status !== undefined && status.mtimeMs >= time;
}

async function runHousekeeping(config: Config, settings: LoadedSettings): Promise<void> {
  const tarnHome = Storage.getGlobalTarnDir();
  // When they can't be listed, nothing is deleted.
  const live = await listLiveSessions();
  const runningSessionIds = new Set([
    config.getSessionId(),
    ...live.map(it => it.sessionId),
    ...(await listLockedSessions()),
  ]);
  const busySince = new Map<string, number | undefined>();
  const findBusySince = (project: string) => {
    const chats = join(Storage.getRuntimeBaseDir(), 'projects', project, 'chats');
    const transcripts = [...runningSessionIds].map(id => join(chats, `${id}.jsonl`));
    const starts = [
      ...live.filter(({ cwd }) => getProjectHash(cwd) === project).map(it => it.startedAt),
      ...transcripts.flatMap(it => statSync(it, { throwIfNoEntry: false })?.birthtimeMs ?? []),
    ];
    return starts.length > 0 ? Math.min(...starts) : undefined;
  };
  const surroundings: Surroundings = {
    config,
    settings,
    tarnHome,
    runningSessionIds,
    findBusySince(project) {
      if (!busySince.has(project)) busySince.set(project, findBusySince(project));
      return busySince.get(project);
    },
  };
  for (const [name, job] of Object.entries(JOBS)) {
    await attempt(name, () =>
      runThrottledOnce(name, getMarkerPath(tarnHome, name), () => job(surroundings)),
    );
  }
  const target = getOpenAILogCleanupTarget(config, settings);
  if (!target) return;
  const marker = getOpenAILogsMarkerPath(tarnHome, target.logDir);
  await attempt('openai-logs', () => runOpenAILogCleanup(target, marker));
}

/**
 * Only interactive sessions of this machine are on the list of those that run. Each process that
 * writes a transcript holds its lock, also an editor's agent and one in a container.
 */
async function listLockedSessions(): Promise<string[]> {
  const folder = dirname(getSessionLockPath(Storage.getRuntimeBaseDir(), 'any'));
  const names = await readdir(folder).catch(error => {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  });
  return names.flatMap(name => (name.endsWith('.lock') ? [name.slice(0, -'.lock'.length)] : []));
}

/** The other jobs don't suffer from the failure of one. */
async function attempt(name: string, job: () => Promise<void>): Promise<void> {
  try {
    await job();
  } catch (error) {
    logger.warn(`${name} could not be tidied:`, error);
  }
}

const logger = createDebugLogger('HOUSEKEEPING');
