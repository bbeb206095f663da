import type { SessionTarget } from '../routing/sessionTarget.ts';

/** One stretch of an answer: from its first word to a question of the agent, or to its end. */
export interface OutputSegment {
  segmentId: string;
  /** The same for all that belongs to one message of a member. */
  runId: string;
  sessionId: string;
  /** Where it is read. */
  target: SessionTarget;
  /** The message that is answered. Nothing when the turn has begun by itself. */
  messageId?: string;
  /** Stands before the text where a member has several tasks: "[deploy]". */
  sourceLabel?: string;
}
