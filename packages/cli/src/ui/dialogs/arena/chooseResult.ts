/** Takes over what one agent of an arena has changed, and ends the arena. */
import type { Config } from '@tarn-code/core/config/config';
import { nameIgnoredFiles } from '@tarn-code/core/git/worktrees/worktreeLosses';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/**
 * Reports every outcome it handles through addMessage, because the dialog is closed first and has
 * no place left for a message.
 */
export async function chooseResult(
  config: Pick<Config, 'getArenaManager' | 'cleanupArenaRuntime'>,
  agentId: string,
  closeDialog: () => void,
  addMessage: (type: 'info' | 'warning' | 'error', text: string) => void,
): Promise<void> {
  closeDialog();
  const manager = config.getArenaManager();
  if (!manager) {
    addMessage('error', 'No arena session found. Start one with /arena start.');
    return;
  }
  // The list is searched only when the direct lookup has nothing. If neither knows the agent, or
  // its model id is empty, the label is the plain agentId.
  const state =
    manager.getAgentState(agentId) ??
    manager.getAgentStates().find(agent => agent.agentId === agentId);
  const label = state?.model.modelId || agentId;
  addMessage('info', `Applying changes from ${label}…`);
  const outcome = await manager.applyAgentResult(agentId);
  // A refused result returns before the cleanup, so the arena's runtime is not torn down by this
  // call.
  if (!outcome.success) {
    addMessage('error', `Failed to apply changes from ${label}: ${outcome.error}`);
    return;
  }
  // By now the changes are in the workspace, so a failing cleanup is only reported and the closing
  // message still follows.
  try {
    await config.cleanupArenaRuntime(true);
  } catch (error) {
    addMessage('error', `Warning: failed to clean up arena resources: ${getErrorMessage(error)}`);
  }
  addMessage('info', `Applied changes from ${label} to workspace. Arena session complete.`);
  if (!outcome.left) return;
  const { folder, files } = outcome.left;
  const names = files.length > 0 ? ` (${nameIgnoredFiles(files)})` : '';
  addMessage(
    'warning',
    `Files that git ignores, and repositories within the project, were not taken over${names}. They stay in ${folder}`,
  );
}
