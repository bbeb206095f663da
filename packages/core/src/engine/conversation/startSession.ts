import type { Config } from '../../config/config.ts';
import type { InitializeOptions } from '../../config/lifecycle.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { followBackgroundWork } from './backgroundWork.ts';
import type { Conversation } from './conversation.ts';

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
  await config.initialize(options);
  const resumed = config.getResumedSessionData();
  if (resumed) {
    config.hydrateSessionRestoreFileHistory();
    await host.showResumed?.(resumed);
  }
  followBackgroundWork(config, conversation.inbox);
  // Before its runtime goes on by itself, which needs somebody who runs its turns.
  if (config.getGoalRuntime()) await goOnWithGoal(config);
  config.finalizeSessionRestore();
  showWarnings(config, host.showWarning);
}

async function goOnWithGoal(config: Config): Promise<void> {
  try {
    const { startGoalTurns } = await import('../../goals/goalTurns.ts');
    await startGoalTurns(config);
  } catch (error) {
    config.warnings.push(`The goal of this session was not restored: ${getErrorMessage(error)}`);
  }
}

/** Each once, when it has come up. */
export function showWarnings(
  { warnings }: Pick<Config, 'warnings'>,
  show: (text: string) => void,
): void {
  for (const warning of new Set(warnings.splice(0))) show(warning);
}
