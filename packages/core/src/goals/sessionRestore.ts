/** What a resumed session gets back beside its conversation. */
import { join } from 'node:path';
import type { BackgroundAgentResumeService } from '../agents/background/resumeService.ts';
import type { Storage } from '../config/storage/storage.ts';
import type { AttributionHost } from '../engine/client/resumeClient.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { describeLeftSchedules, findLeftSchedules } from '../scheduling/leftSchedules.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import type { ResumedSessionData } from '../sessions/records/chatRecord.ts';
import { type RestoreState, restoreOf } from '../sessions/resume/restoreState.ts';
import { describeLeftShells, findLeftShells } from '../shell/background/leftShells.ts';
import { GoalPersistenceUnavailableError } from './goalErrors.ts';

/** What a restore asks of a session. */
export interface RestoredSession extends AttributionHost {
  fileHistoryService: FileHistoryService | undefined;
  getFileHistoryService(): FileHistoryService | undefined;
  getBackgroundAgentResumeService(): BackgroundAgentResumeService | undefined;
  getBareMode(): boolean;
  getResumedSessionData(): ResumedSessionData | undefined;
  getStorage(): Pick<Storage, 'getProjectRoot' | 'getProjectTempDir'>;
  warnings: string[];
}

/** Before the history is shown: rewinding must know the files of the earlier prompts. */
export function hydrateSessionRestoreFileHistory(config: RestoredSession): void {
  const restore = restoreOf(config);
  const snapshots = restore.sessionRestoreRuntime?.fileHistorySnapshots;
  // The flag keeps a second call from restoring the same snapshots again.
  if (restore.restoredFileHistory || !snapshots) return;
  const history = config.getFileHistoryService();
  // Leaves the flag unset, so a later call may still restore if the history has been enabled by
  // then.
  if (!history?.isEnabled()) return;
  history.restoreFromSnapshots(snapshots, config.getStorage().getProjectRoot());
  // Also read by finalizeSessionRestore, which checks the snapshots only if they were really
  // restored here.
  restore.restoredFileHistory = true;
}

/** After the history has been shown: what may act by itself begins only now. */
export function finalizeSessionRestore(config: RestoredSession): void {
  const restore = restoreOf(config);
  if (!restore.sessionRestoreRuntime) return;
  const { attributionSnapshot } = restore.sessionRestoreRuntime;
  // Cleared before any of the work below, so a repeated call stops at the check above and nothing
  // is activated twice.
  restore.sessionRestoreRuntime = undefined;
  if (attributionSnapshot) {
    // A failure here is only logged, because the goals and the file history below must still get
    // their turn.
    try {
      config.getCommitAttributionService().restoreFromSnapshot(attributionSnapshot);
    } catch (error) {
      debugLogger.error('Session restore attribution activation failed: ', error);
    }
  }
  // Taken into a local before the callbacks are forgotten; the other way round there would be
  // nothing left to start.
  const activate = restore.goalRestoreActivation;
  forgetGoalActivation(restore);
  if (activate) startUnawaited(activate, 'Session restore goal activation failed: ');
  const history = config.fileHistoryService;
  // The check of the snapshots runs in the background, so finalizing does not wait for it and its
  // failure ends in the log.
  if (restore.restoredFileHistory && history) {
    startUnawaited(
      () => history.validateRestoredSnapshots(),
      'FileHistory: validateRestoredSnapshots failed: ',
    );
  }
}

/** For a resume that is given up. */
export function clearSessionRestoreProjection(config: object): void {
  // Undoes what a restore has prepared, so that a later finalizeSessionRestore finds neither a
  // restore nor an activation to run.
  const restore = restoreOf(config);
  restore.pendingSessionRestoreProjection = undefined;
  restore.sessionRestoreRuntime = undefined;
  restore.restoredFileHistory = false;
  // Must come before forgetGoalActivation, which drops this very callback; otherwise whoever waits
  // for the activation would not hear that it is off.
  restore.rejectGoalRestoreActivation?.(
    new GoalPersistenceUnavailableError('Session restore was abandoned'),
  );
  forgetGoalActivation(restore);
}

/** Gives the agents that were at work when the session was left. The model hears of them. */
export async function loadPausedBackgroundAgents(
  config: RestoredSession,
  sessionId: string = config.getSessionId(),
): Promise<readonly object[]> {
  // Agents are loaded for the current session alone. Another id gives an empty list and a warning
  // in the log, not an error.
  if (sessionId !== config.getSessionId()) {
    debugLogger.warn(`Refusing to restore background agents for non-current session ${sessionId}.`);
    return [];
  }
  const service = config.getBackgroundAgentResumeService();
  if (!service) return [];
  let agents: readonly object[];
  try {
    // Resuming must not fail because of the agents: an error here is logged and the session goes
    // on without them. The notices about shells and schedules are skipped too in that case.
    agents = await service.loadPausedBackgroundAgents(sessionId);
  } catch (error) {
    debugLogger.warn(
      `Background agent restore failed for session ${sessionId}; continuing without restored agents.`,
      error,
    );
    return [];
  }
  // In bare mode the two report functions do not run at all, so the user gets no warnings from
  // them either.
  if (!config.getBareMode()) {
    // The three parts are independent: with no agents but one shell left over, the first entry is
    // false, is filtered out, and the notice speaks of the shell alone.
    const notices = [
      agents.length > 0 && service.buildRecoveredBackgroundAgentsModelNotice(agents.length),
      reportLeftShells(config),
      reportLeftSchedules(config),
    ];
    // An empty join gives "", which becomes undefined, so no blank notice goes out. Each load
    // replaces a notice that has not been taken yet.
    restoreOf(config).pendingRecoveredAgentsNotice =
      notices.filter(Boolean).join('\n') || undefined;
  }
  return agents;
}

/** Gives what the model is to know. The user hears of those that have not ended. */
function reportLeftShells(config: RestoredSession): string | undefined {
  const { messages = [] } = config.getResumedSessionData()?.conversation ?? {};
  const folder = join(config.getStorage().getProjectTempDir(), 'tool-results');
  const shells = findLeftShells(messages, folder);
  for (const { command, pid } of shells) {
    // Without a process id the user is not warned, but the shell stays in the list that is
    // described to the model.
    if (pid === undefined) continue;
    config.warnings.push(`A command of the last run still runs, as process ${pid}: ${command}`);
  }
  return shells.length > 0 ? describeLeftShells(shells) : undefined;
}

/** Gives what the model is to know. */
function reportLeftSchedules(config: RestoredSession): string | undefined {
  const { messages = [] } = config.getResumedSessionData()?.conversation ?? {};
  const schedules = findLeftSchedules(messages);
  // Returning here keeps an empty list from producing a warning that names no schedule.
  if (schedules.length === 0) return undefined;
  const list = schedules.map(({ description }) => description).join(' · ');
  config.warnings.push(
    `These schedules ended with the last run. Ask again for what you still need: ${list}`,
  );
  return describeLeftSchedules(schedules);
}

/** Goes out once, with the next reminders. */
export function takePendingRecoveredAgentsNotice(config: object): string | undefined {
  const restore = restoreOf(config);
  const notice = restore.pendingRecoveredAgentsNotice;
  // Emptied on reading, so the same notice is not given to the model twice.
  restore.pendingRecoveredAgentsNotice = undefined;
  return notice;
}

function forgetGoalActivation(restore: RestoreState): void {
  restore.goalRestoreActivation = undefined;
  restore.rejectGoalRestoreActivation = undefined;
}

/**
 * Starting from a resolved promise does two things: `work` begins only after the caller's
 * synchronous code is done, and an error that it throws directly lands in the same catch as a
 * rejected promise.
 */
function startUnawaited(work: () => unknown, failureText: string): void {
  Promise.resolve()
    .then(work)
    .catch(error => debugLogger.error(failureText, error));
}

/**
 * Declared after its users, which is fine because they read it only when they are called.
 */
const debugLogger = createDebugLogger('CONFIG');
