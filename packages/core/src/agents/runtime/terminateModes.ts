import type { ConversationEnd } from '../../engine/conversation/conversation.ts';
import { TURN_TEXTS } from '../../engine/conversation/turnTexts.ts';
import { describeLoop } from '../../engine/loopDetection/loopTexts.ts';
import type { LoopType } from '../../telemetry/events/toolEvents.ts';
import type { AgentTerminateMode } from './agentEvents.ts';

export interface LoopEnd {
  /** The last answer; what there is of it when the agent did not finish. */
  text: string;
  terminateMode: AgentTerminateMode;
  turnsUsed: number;
  loopType?: LoopType;
  /** Why it did not finish, for people and models. */
  message?: string;
}

interface Run {
  text: string;
  turnsUsed: number;
  isCancelled: boolean;
  isTimeout: boolean;
  loopType: LoopType | undefined;
}

export function describeLoopEnd(end: ConversationEnd, run: Run): LoopEnd {
  const { text, turnsUsed, isCancelled, isTimeout, loopType } = run;
  if (isCancelled) return { text, turnsUsed, terminateMode: 'CANCELLED' };
  if (isTimeout) {
    return { text, turnsUsed, terminateMode: 'TIMEOUT', message: 'The time limit is reached.' };
  }
  const terminateMode = TERMINATE_MODES[end.reason];
  if (terminateMode === 'LOOP_DETECTED' && loopType) {
    return { text, turnsUsed, terminateMode, loopType, message: describeLoop(loopType) };
  }
  // Whoever gets the text would take it for all that there is to say.
  const isCut = end.reason === 'finished' && end.isCut;
  return {
    text: isCut ? `${text}\n\n[${TURN_TEXTS.cutAnswer}]` : text,
    turnsUsed,
    terminateMode,
    ...('message' in end && end.message && { message: end.message }),
  };
}

const TERMINATE_MODES: Readonly<Record<ConversationEnd['reason'], AgentTerminateMode>> = {
  finished: 'GOAL',
  blocked: 'ERROR',
  refused: 'CANCELLED',
  cancelled: 'CANCELLED',
  limit: 'MAX_TURNS',
  loop: 'LOOP_DETECTED',
  error: 'ERROR',
  unsaved: 'ERROR',
};
