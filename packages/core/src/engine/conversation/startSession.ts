import type { Config } from '../../config/config.ts';
import type { InitializeOptions } from '../../config/lifecycle.ts';
import type { ResumedSessionData } from '../../sessions/records/chatRecord.ts';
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
  config.finalizeSessionRestore();
  followBackgroundWork(config, conversation.inbox);
  if (resumed) {
    const agents = await config.loadPausedBackgroundAgents();
    if (agents.length > 0) host.showWarning(describeInterruptedAgents(agents.length));
  }
  showWarnings(config, host.showWarning);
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
