/*
 * Shows the changes in the git working tree, as a dialog in an interactive session and as text
 * elsewhere.
 */
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { fetchGitDiff } from '@tarn-code/core/git/gitDiff';
import {
  buildDiffRenderModel,
  describeCleanTree,
  describeMissingDiff,
  renderDiffModelText,
} from '../../text/diffSummary.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const diff: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'diff' };
  // Without a config the folder of the process is used.
  const result = await fetchGitDiff(config?.getTargetDir() ?? process.cwd(), {
    isTrusted: mayRunProjectCode(config?.isTrustedFolder()),
  });
  const describe = () => {
    // No result and a result with zero files are different answers: the first has no diff to speak
    // of, the second is a clean tree.
    if (!result) return describeMissingDiff();
    return result.stats.filesCount === 0
      ? describeCleanTree()
      : renderDiffModelText(buildDiffRenderModel(result));
  };
  return { type: 'message', messageType: 'info', content: describe() };
};
