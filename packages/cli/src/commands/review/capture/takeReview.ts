import { Storage } from '@tarn-code/core/config/storage/storage';
import { createReviewWorktreeLease } from '@tarn-code/core/git/worktrees/reviewLeases';
import type { ReviewTree } from '@tarn-code/core/git/worktrees/reviewTrees';
import { isSessionAlive } from '@tarn-code/core/git/worktrees/worktreeClaims';

/**
 * Takes a review for the prompt that has asked for it, and fails while another session has it: both would
 * write the same files. What is made for it goes when the prompt has ended.
 */
export function takeReview(target: string, tree: ReviewTree): Promise<void> {
  const { TARN_CODE_SESSION_ID: sessionId = '', TARN_CODE_PROMPT_ID: promptId = '' } = process.env;
  return createReviewWorktreeLease({ sessionId, promptId, target, ...tree }, holder =>
    isSessionAlive(Storage.getRuntimeBaseDir(), holder),
  );
}
