/** Why a goal rests or has ended, in the words that the user reads. */
const GOAL_PROPOSAL_REASON_MAX_CHARACTERS = 2_000;
/**
 * A second limit beside the characters: 2,000 characters of four bytes each pass the first check,
 * but their 8,000 bytes fail this one.
 */
const GOAL_PROPOSAL_REASON_MAX_BYTES = 6_000;
const GOAL_PAUSE_REASON_MAX_CHARACTERS = 500;
export const GOAL_PAUSE_REASON_STOP_HOOK_CAP =
  'Hooks have kept the agent from stopping too many times.';
export const GOAL_PAUSE_REASON_HEADLESS_RUN_ENDED =
  'The run without a screen ended. Resume it to go on.';

/**
 * The number in this sentence has to agree with MAX_IDLE_TURNS below.
 */
export const NO_PROGRESS_REASON =
  'Three turns in a row brought no progress. Say what to try next, and resume it.';

const MAX_IDLE_TURNS = 3;

/** Nothing new was shown for so long that more turns would only cost money. */
export function isStuck({ noProgressTurns = 0 }: { noProgressTurns?: number }): boolean {
  // Two idle turns go on, the third stops. A goal without the count is taken as 0.
  return noProgressTurns >= MAX_IDLE_TURNS;
}

export function assertProposalReason(reason: string): void {
  const characters = GOAL_PROPOSAL_REASON_MAX_CHARACTERS;
  const bytes = GOAL_PROPOSAL_REASON_MAX_BYTES;
  if (!reason.trim()) throw new Error('Goal proposal reason must not be empty');
  // Array.from counts code points, so an emoji stored as a surrogate pair counts once, where
  // length would say 2.
  if (Array.from(reason).length > characters) {
    throw new Error(`Goal proposal reason exceeds ${characters} characters`);
  }
  if (Buffer.byteLength(reason) > bytes) {
    throw new Error(`Goal proposal reason exceeds ${bytes} UTF-8 bytes`);
  }
}

export function assertPauseReason(reason: string): void {
  if (!reason.trim()) throw new Error('Goal pause reason must not be empty');
  if (Array.from(reason).length > GOAL_PAUSE_REASON_MAX_CHARACTERS) {
    throw new Error(`Goal pause reason exceeds ${GOAL_PAUSE_REASON_MAX_CHARACTERS} characters`);
  }
}

/**
 * Makes a reason fit for assertPauseReason: 501 characters become the first 499 and the ellipsis,
 * 500 in all. One of exactly 500 stays as it is. An empty one stays empty and would still be
 * refused there.
 */
export function cutReason(reason: string): string {
  const characters = Array.from(reason);
  const isLong = characters.length > GOAL_PAUSE_REASON_MAX_CHARACTERS;
  return isLong ? `${characters.slice(0, GOAL_PAUSE_REASON_MAX_CHARACTERS - 1).join('')}…` : reason;
}
