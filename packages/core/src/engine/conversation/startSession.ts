import { existsSync } from 'node:fs';
import type { Config } from '../../config/config.ts';
import type { InitializeOptions } from '../../config/lifecycle.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { getSidecarPath } from '../../sessions/store/sessionPaths.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import { followBackgroundWork } from './backgroundWork.ts';
import type { Conversation } from './conversation.ts';
import { addTurnStep } from './turnSteps.ts';

export interface SessionStartHost {
  /** The rest of the conversation is not saved. */
  showRecordingFailure: (error: unknown) => void;
  /** Shows what was said before, while the session still knows the files as they were. */
  showResumed?: (resumed: ResumedSessionData) => unknown;
  showWarning: (text: string) => void;
}

/** Makes a session ready for its first prompt. Fails when it can't be started. */
export async function startSession(
  config: Config,
  conversation: Conversation,
  host: SessionStartHost,
  options?: InitializeOptions,
): Promise<void> {
  config.onChatRecordingFailure(({ error }) => host.showRecordingFailure(error));
  const worktreeNotice = await enterWorktree(config);
  await config.initialize(options);
  if (worktreeNotice) tellModel(config, worktreeNotice);
  addTurnStep(config, {
    name: 'attribution',
    afterPrompt() {
      const snapshot = config.getCommitAttributionService().endPrompt();
      if (snapshot) config.getChatRecordingService()?.recordAttributionSnapshot(snapshot);
    },
  });
  await takeUpSession(config, conversation, host);
}

/** The second half of a start, also for a window that goes on with another session. */
export async function takeUpSession(
  config: Config,
  conversation: Conversation,
  host: SessionStartHost,
): Promise<void> {
  const resumed = config.getResumedSessionData();
  if (resumed) {
    config.hydrateSessionRestoreFileHistory();
    await host.showResumed?.(resumed);
  }
  followBackgroundWork(config, conversation.inbox);
  // Before its runtime goes on by itself, which needs a front end that runs its turns.
  if (config.getGoalRuntime()) await goOnWithGoal(config);
  config.finalizeSessionRestore();
  if (resumed) {
    const agents = await config.loadPausedBackgroundAgents();
    if (agents.length > 0) host.showWarning(describeInterruptedAgents(agents.length));
  }
  showWarnings(config, host.showWarning);
}

/** Most sessions have none, and nothing of it is loaded for them. */
async function enterWorktree(config: Config): Promise<string | undefined> {
  const request = config.getStartWorktree();
  const sidecar = getSidecarPath(config.getStorage(), 'worktree', config.getSessionId());
  if (config.isInitialized() || (request === undefined && !existsSync(sidecar))) return undefined;
  const { enterStartWorktree } = await import('../../git/worktrees/userWorktrees.ts');
  return enterStartWorktree(config, request);
}

/** Before the first prompt, but behind what each conversation begins with. */
export function tellModel(config: Config, notice: string): void {
  const client = config.getLlmClient();
  void client?.waitForStart().then(() => client.addReminder(wrapSystemReminder(notice)));
}

async function goOnWithGoal(config: Config): Promise<void> {
  try {
    const { startGoalTurns } = await import('../../goals/goalTurns.ts');
    await startGoalTurns(config);
  } catch (error) {
    config.warnings.push(`The goal of this session was not restored: ${getErrorMessage(error)}`);
  }
}

function describeInterruptedAgents(count: number): string {
  const who = count === 1 ? '1 agent was' : `${count} agents were`;
  return `${who} interrupted: /tasks`;
}

/** Each once, when it has come up. */
export function showWarnings(
  { warnings }: Pick<Config, 'warnings'>,
  show: (text: string) => void,
): void {
  for (const warning of new Set(warnings.splice(0))) show(warning);
}
