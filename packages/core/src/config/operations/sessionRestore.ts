/** What a resumed session gets back beside its conversation. */
import type { AttributionHost } from '../../engine/client/resumeClient.ts';
import { GoalPersistenceUnavailableError } from '../../goals/goalErrors.ts';
import type { Config } from '../config.ts';
import { debugLogger } from './computedValues.ts';

/** Before the history is shown: rewinding must know the files of the earlier prompts. */
export function hydrateSessionRestoreFileHistory(config: Config): void {
  const snapshots = config.sessionRestoreRuntime?.fileHistorySnapshots;
  if (config.restoredFileHistory || !snapshots) return;
  const history = config.getFileHistoryService();
  if (!history?.isEnabled()) return;
  history.restoreFromSnapshots(snapshots);
  config.restoredFileHistory = true;
}

/** After the history has been shown: what may act by itself begins only now. */
export function finalizeSessionRestore(config: Config & AttributionHost): void {
  const restore = config.sessionRestoreRuntime;
  if (!restore) return;
  config.sessionRestoreRuntime = undefined;
  const { attributionSnapshot } = restore;
  if (attributionSnapshot) {
    try {
      config.getCommitAttributionService?.()?.restoreFromSnapshot(attributionSnapshot);
    } catch (error) {
      debugLogger.error('Session restore attribution activation failed: ', error);
    }
  }
  const activate = config.goalRestoreActivation;
  forgetGoalActivation(config);
  if (activate) startUnawaited(activate, 'Session restore goal activation failed: ');
  const history = config.fileHistoryService;
  if (config.restoredFileHistory && history) {
    startUnawaited(
      () => history.validateRestoredSnapshots(),
      'FileHistory: validateRestoredSnapshots failed: ',
    );
  }
}

/** For a resume that is given up. */
export function clearSessionRestoreProjection(config: Config): void {
  config.pendingSessionRestoreProjection = undefined;
  config.sessionRestoreRuntime = undefined;
  config.restoredFileHistory = false;
  config.rejectGoalRestoreActivation?.(
    new GoalPersistenceUnavailableError('Session restore was abandoned'),
  );
  forgetGoalActivation(config);
}

/** Gives the agents that were at work when the session was left. The model hears of them. */
export async function loadPausedBackgroundAgents(
  config: Config,
  sessionId: string = config.getSessionId(),
): Promise<readonly object[]> {
  if (sessionId !== config.getSessionId()) {
    debugLogger.warn(`Refusing to restore background agents for non-current session ${sessionId}.`);
    return [];
  }
  const service = config.getBackgroundAgentResumeService();
  if (!service) return [];
  let agents: readonly object[];
  try {
    agents = await service.loadPausedBackgroundAgents(sessionId);
  } catch (error) {
    debugLogger.warn(
      `Background agent restore failed for session ${sessionId}; continuing without restored agents.`,
      error,
    );
    return [];
  }
  if (agents.length > 0 && !config.getBareMode()) {
    config.pendingRecoveredAgentsNotice = service.buildRecoveredBackgroundAgentsModelNotice?.(
      agents.length,
    );
  }
  return agents;
}

/** Goes out once, with the next reminders. */
export function takePendingRecoveredAgentsNotice(config: Config): string | undefined {
  const notice = config.pendingRecoveredAgentsNotice;
  if (notice !== undefined) config.pendingRecoveredAgentsNotice = undefined;
  return notice;
}

function forgetGoalActivation(config: Config): void {
  config.goalRestoreActivation = undefined;
  config.rejectGoalRestoreActivation = undefined;
}

function startUnawaited(work: () => unknown, failureText: string): void {
  Promise.resolve()
    .then(work)
    .catch(error => debugLogger.error(failureText, error));
}
