/*
 * Removes memories in two steps: candidates are selected for the query, then exactly these matches
 * are forgotten. An empty query, a missing manager or a memory problem ends the command before
 * either step. The abort signal is passed to each step.
 */
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { getMemoryProblem } from './memoryProblem.ts';

/** Takes out of the memories what fits the text. */
export const forget: CommandAction = async ({ services: { config }, abortSignal }, args) => {
  const query = args.trim();
  if (!query) return failWith(t('Usage: /forget <memory text to remove>'));
  const manager = config?.getMemoryManager();
  if (!config || !manager) return failWith(t('Config not loaded.'));
  const problem = getMemoryProblem(config);
  if (problem) return failWith(problem);
  try {
    const projectRoot = config.getProjectRoot();
    // Without a signal this is undefined, and spreading it below adds nothing.
    const options = abortSignal && { abortSignal };
    // A model chooses what fits them.
    await admitText(query, config, abortSignal);
    // Runs only once admitText has resolved. If that rejects, the catch answers and nothing is
    // selected or removed.
    const { matches } = await manager.selectForgetCandidates(projectRoot, query, {
      ...options,
      config,
    });
    const { systemMessage } = await manager.forgetMatches(projectRoot, matches, options);
    // Without a message from the manager, the answer is that nothing matched.
    return inform(
      systemMessage ?? t('No managed auto-memory entries matched: {{query}}', { query }),
    );
  } catch (error) {
    const message = getErrorMessage(error);
    return failWith(t('Failed to process /forget: {{message}}', { message }));
  }
};
