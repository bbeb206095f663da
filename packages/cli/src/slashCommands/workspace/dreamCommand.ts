/*
 * Builds a prompt from the memory folder and the stored chats of the project and submits it to the
 * conversation. The work itself is done by that turn; this code only prepares it and sees that the
 * manual run is recorded. Errors while preparing become a failure message.
 */
import path from 'node:path';
import { getAutoMemoryRoot } from '@tarn-code/core/memory/store/memoryPaths';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { getMemoryProblem } from './memoryProblem.ts';

/** Has the conversation tidy the memory of the project now. */
export const dream: CommandAction = async ({ services: { config }, executionMode }) => {
  if (!config) return failWith(t('Config not loaded.'));
  try {
    const manager = config.getMemoryManager();
    const problem = getMemoryProblem(config);
    // A known problem is told first; the general text is left for a missing manager.
    if (problem || !manager) return failWith(problem ?? t('Config not loaded.'));
    const projectRoot = config.getProjectRoot();
    const transcripts = path.join(config.getStorage().getProjectDir(), 'chats');
    const content = await manager.buildConsolidationPrompt(
      getAutoMemoryRoot(projectRoot),
      transcripts,
    );
    // Kept as a function, so that the run can be recorded when the turn completes and not when the
    // prompt is submitted.
    const record = () => manager.writeDreamManualRun(projectRoot, config.getSessionId());
    // An editor is not told when the turn has ended.
    if (executionMode !== 'acp') return { type: 'submit_prompt', content, onComplete: record };
    // Not awaited, so the prompt does not wait for the record. The empty catch keeps a failed
    // write from becoming an unhandled rejection.
    record().catch(() => {});
    return { type: 'submit_prompt', content };
  } catch (error) {
    return failWith(
      t('Failed to process /dream: {{message}}', { message: getErrorMessage(error) }),
    );
  }
};
