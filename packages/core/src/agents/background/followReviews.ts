/** Takes away the worktrees that reviews have made, once the prompt that wanted the review has ended. */
import type { Config } from '../../config/config.ts';
import { Storage } from '../../config/storage/storage.ts';
import { addTurnStep } from '../../engine/conversation/turnSteps.ts';
import { findMainCheckout } from '../../git/gitFolders.ts';
import { cleanupReviewWorktreeLeases, listOwnLeases } from '../../git/worktrees/reviewLeases.ts';
import { listBackgroundWork } from './backgroundWork.ts';

export function followReviews(config: Config): void {
  const ended = new Set<string>();
  addTurnStep(config, {
    name: 'review worktrees',
    async afterPrompt(_end, { id }) {
      ended.add(id);
      const leases = listOwnLeases(config).filter(({ promptId }) => ended.has(promptId));
      const root = findMainCheckout(config.getProjectRoot());
      if (leases.length === 0 || root === undefined) return;
      // Agents may still read in the tree: a later prompt sees to it.
      if (listBackgroundWork(config).some(({ status }) => status === 'running')) return;
      await Storage.runWithResolvedRuntimeBaseDir(config.getSessionRuntimeBaseDir(), async () => {
        for (const { promptId } of leases) {
          await cleanupReviewWorktreeLeases(config.getSessionId(), promptId, root);
        }
      });
      ended.clear();
    },
  });
}
