import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { Config } from '../../config/config.ts';
import { getActiveWorktree } from '../../git/worktrees/activeWorktree.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getSidecarPath } from '../../sessions/store/sessionPaths.ts';
import { uiTelemetryService } from '../../telemetry/usage/uiTelemetry.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { Conversation } from './conversation.ts';
import { type SessionStartHost, takeUpSession, tellModel } from './startSession.ts';

/**
 * Leaves the session, which can be resumed, and begins a new one in the same window. Model and approval
 * mode stay. Its caller has made sure that nothing is at work any more.
 */
export async function startNewSession(
  config: Config,
  conversation: Conversation,
  host: SessionStartHost,
): Promise<void> {
  await config.getHookSystem()?.fireSessionEndEvent('clear');
  await changeTo(config, conversation, { sessionId: randomUUID(), origin: 'new' });
  await takeUpSession(config, conversation, host);
}

/**
 * Leaves the session and goes on with one that was saved, as a start that resumes it. One that is open
 * elsewhere, damaged or gone leaves everything as it is.
 */
export async function goOnWithSession(
  config: Config,
  conversation: Conversation,
  sessionId: string,
  host: SessionStartHost,
): Promise<void> {
  const service = config.getSessionService();
  const lastId = config.getSessionId();
  if (sessionId === lastId) throw new Error('This session is open already.');
  if (!(await service?.loadSession(sessionId))) {
    throw new Error(`There is no saved session ${sessionId} in this folder.`);
  }
  // Another process may have it open. The session takes the lock anew as soon as it begins.
  const lease = await service?.acquireSessionWriterLease(sessionId);
  await lease?.release();

  const hasLast = (await service?.sessionExists(lastId)) ?? false;
  // A transcript does not hold all that was counted.
  const figures = uiTelemetryService.snapshotForReplay(sessionId, lastId);
  await config.getHookSystem()?.fireSessionEndEvent('resume');
  try {
    await changeTo(config, conversation, { sessionId, origin: 'resumed' });
  } catch (error) {
    await changeTo(config, conversation, {
      sessionId: lastId,
      origin: hasLast ? 'resumed' : 'new',
    });
    await takeUpSession(config, conversation, host);
    uiTelemetryService.restoreFromReplaySnapshot(figures);
    throw new Error(`The session could not be opened: ${getErrorMessage(error)}`, { cause: error });
  }
  await takeUpSession(config, conversation, host);
}

async function changeTo(
  config: Config,
  { inbox }: Conversation,
  { sessionId, origin }: { sessionId: string; origin: 'new' | 'resumed' },
): Promise<void> {
  await config.changeSession(sessionId, origin);
  const notice = await changeWorktree(config, origin);
  inbox.leaveSession();
  uiTelemetryService.reset();
  // The user may have changed the context files since the last one began.
  await config
    .refreshHierarchicalMemory()
    .catch(error => logger.warn('The instructions stay as they were:', error));
  await config.getLlmClient()?.resetChat(origin === 'new' ? 'clear' : 'resume');
  if (notice) tellModel(config, notice);
}

/** Most sessions have none, and nothing of it is loaded for them. */
async function changeWorktree(
  config: Config,
  origin: 'new' | 'resumed',
): Promise<string | undefined> {
  const sidecar = getSidecarPath(config.getStorage(), 'worktree', config.getSessionId());
  if (!getActiveWorktree(config) && !existsSync(sidecar)) return undefined;
  const { handOverWorktree } = await import('../../git/worktrees/userWorktrees.ts');
  return handOverWorktree(config, origin);
}

const logger = createDebugLogger('CONVERSATION');
