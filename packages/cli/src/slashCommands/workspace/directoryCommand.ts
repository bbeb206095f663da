/*
 * Lists, adds and removes the folders of the workspace, and completes the arguments for that.
 * Without arguments it opens the workspace tab of the permissions dialog, or gives a list where
 * the session is not interactive. Adding and removing both look at the folders present now and
 * resolve the path against the target folder before the shared helpers make the change.
 */
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandCompletion } from '../model/slashCommand.ts';
import { getPathCompletions } from '../shared/pathCompletions.ts';
import {
  addWorkspaceDirectory,
  findExistingWorkspaceDirectory,
  removeWorkspaceDirectory,
  validateWorkspaceDirectory,
} from '../shared/workspaceDirectories.ts';

export const directory: CommandAction = async ({ services, executionMode }, args) => {
  const { config, settings } = services;
  if (!args.trim() && executionMode === 'interactive') {
    return { type: 'dialog', dialog: 'permissions', parameters: { tab: 'workspace' } };
  }
  if (!config) return failWith(t('The session is still starting.'));
  const present = config.getWorkspaceContext().getDirectories();
  if (!args.trim()) return inform(present.join('\n'));
  // Anything but add or remove with a path leaves `action` undefined and ends at the usage text.
  // For add "my dir", `typed` still has its quotes and `path` is my dir.
  const [, action, typed = ''] = /^\s*(add|remove)\s+(.+)$/s.exec(args) ?? [];
  const path = typed.trim().replace(/^(['"])(.*)\1$/s, '$2');
  const base = config.getTargetDir();
  if (action === 'add') {
    const check = validateWorkspaceDirectory(path, present, base);
    if ('error' in check) return failWith(check.error);
    // The resolved form is what gets added and shown, not what was typed.
    const { resolved: folder } = check;
    const { isSaved } = addWorkspaceDirectory(config, settings, folder);
    return inform(
      `${folder}: ${isSaved ? t('Saved in Project settings') : t('Added for this session.')}`,
    );
  }
  if (action === 'remove') {
    const folder = findExistingWorkspaceDirectory(path, new Set(present), base);
    if (!folder) return failWith(t('{{folder}} is not in the workspace.', { folder: path }));
    // A false result means that the folder was found but stays, and the answer names it as the
    // folder of this session.
    return removeWorkspaceDirectory(config, settings, folder)
      ? inform(`${folder}: ${t('The folder is removed.')}`)
      : failWith(`${folder}: ${t('The folder of this session')}`);
  }
  return failWith(t('Use /directory add <path> or /directory remove <path>.'));
};

export const completeDirectory: CommandCompletion = async ({ services: { config } }, partial) => {
  if (!config) return [];
  const [, prefix = '', path = ''] = /^(add\s+|remove\s+)(.*)$/s.exec(partial) ?? [];
  // Until a whole word and a space are typed, the words themselves are offered: "re" gives "remove
  // ", and an empty text gives both.
  if (!prefix) return ['add ', 'remove '].filter(word => word.startsWith(partial));
  // The prefix is handed on with its spaces, as each completion stands for the whole argument and
  // not just for the path.
  if (prefix.startsWith('add')) return getPathCompletions(prefix, path, config.getTargetDir());
  const workspace = config.getWorkspaceContext();
  return workspace
    .getDirectories()
    .filter(folder => !workspace.isInitialDirectory(folder) && folder.startsWith(path.trim()))
    .map(folder => prefix + folder);
};
