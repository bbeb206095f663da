/*
 * Answers with the memory dialog in an interactive session, before anything is checked. Elsewhere
 * the config and the availability of memory are checked in that order, and then the user's index
 * and that of the project are put into one text. A failure while reading becomes an error answer.
 */
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { sanitizeMultilineForDisplay } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { getMemoryProblem } from './memoryProblem.ts';

/** Opens what is remembered. Without a screen it says what there is, and where. */
export const memory: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'memory' };
  if (!config) return failWith(t('Config not loaded.'));
  const problem = getMemoryProblem(config);
  if (problem) return failWith(problem);
  try {
    return inform(sanitizeMultilineForDisplay(await describeMemories(config)));
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
};

async function describeMemories(config: Config): Promise<string> {
  // Loaded only at this point, so the dialog and the failed checks do without these modules.
  const [{ getManagedAutoMemoryStatus }, { readUserAutoMemoryIndex }, { getUserAutoMemoryRoot }] =
    await Promise.all([
      import('@tarn-code/core/memory/store/memoryStatus'),
      import('@tarn-code/core/memory/store/memoryFiles'),
      import('@tarn-code/core/memory/store/memoryPaths'),
    ]);
  const manager = config.getMemoryManager();
  // Without a manager this is falsy, and the answer holds the user's part alone.
  const project =
    manager && (await getManagedAutoMemoryStatus(config.getProjectRoot(), manager.tasks));
  // An index of nothing but blanks counts as empty, but its path is still shown.
  const describe = (label: string, path: string, index = '') =>
    `${label}: ${tildeifyPath(path)}\n${index.trim() || t('There is nothing here yet.')}`;
  return [
    describe(t('User memory'), getUserAutoMemoryRoot(), await readUserAutoMemoryIndex()),
    ...(project ? [describe(t('Project memory'), project.root, project.indexContent)] : []),
  ].join('\n\n');
}
