/*
 * Moves the session to another folder and completes folder names for that. The action refuses
 * early when there is no config or folder, when the agent is at work, or when the path is no
 * folder; only then does it call changeWorkingDirectory. Each outcome, thrown errors included,
 * becomes a message.
 */
import { statSync } from 'node:fs';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { changeWorkingDirectory } from '@tarn-code/core/sessions/lifecycle/changeFolder';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import type { CommandAction, CommandCompletion } from '../model/slashCommand.ts';
import { getPathCompletions } from '../shared/pathCompletions.ts';

export const cd: CommandAction = async ({ services: { config }, ui }, args) => {
  // Quotes go only when the same one stands at both ends: "my dir" in quotes becomes my dir, while
  // a single leading quote stays part of the name.
  const folder = args.trim().replace(/^(['"])(.*)\1$/, '$2');
  if (!config || !folder) {
    const content = t('Say which folder to work in: /cd <folder>');
    return { type: 'message', messageType: 'error', content };
  }
  if (!ui.isIdleRef.current) {
    const content = t('The folder can only be changed when the agent is not working.');
    return { type: 'message', messageType: 'error', content };
  }
  try {
    const path = Storage.resolvePath(folder, config.getTargetDir());
    // A missing entry gives undefined instead of an exception, so it gets the same answer as a
    // path that is a file. Other failures of the call end in the catch.
    if (!statSync(path, { throwIfNoEntry: false })?.isDirectory()) {
      const content = t('There is no folder {{folder}}', { folder: path });
      return { type: 'message', messageType: 'error', content };
    }
    const directory = await changeWorkingDirectory(config, folder);
    const lines = [t('Now working in {{folder}}', { folder: directory })];
    // Only an explicit false adds the hint; an undecided trust does not.
    if (config.isTrustedFolder() === false) {
      lines.push(
        t('This folder is not trusted, so you are asked before each change. /trust changes that.'),
      );
    }
    return { type: 'message', messageType: 'info', content: lines.join('\n') };
  } catch (error) {
    return { type: 'message', messageType: 'error', content: getErrorMessage(error) };
  }
};

export const completeFolder: CommandCompletion = async ({ services: { config } }, partial) =>
  config ? getPathCompletions('', partial, config.getTargetDir()) : [];
