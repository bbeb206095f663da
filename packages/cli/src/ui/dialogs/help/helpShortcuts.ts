/*
 * Supplies the rows of keys that the help shows, in two lists of the same shape.
 * `getHelpShortcuts` has its keys written out by hand, whereas `getFurtherShortcuts` names
 * commands and has their bindings formatted. Both build their list on each call, so the
 * descriptions are translated at that moment and not when the module loads. The order in the
 * arrays is the order on the screen.
 */
import { t } from '../../../i18n/translate.ts';
import { formatBinding, type KeyCommand } from '../../input/keyBindings.ts';

/**
 * `key` is text to be shown, not something that input is compared with. It need not be unique: on
 * Windows two rows have 'Tab'.
 */
export interface HelpShortcut {
  key: string;
  description: string;
}

/** What stands behind the usual keys in the help of the terminal, by what one wants to do. */
export function getFurtherShortcuts(): HelpShortcut[] {
  // The type `KeyCommand` lets the compiler refuse a name that is no command.
  const rows: ReadonlyArray<readonly [KeyCommand, string]> = [
    ['expandDetails', t('Show results, changes and thoughts as a whole')],
    ['showAgents', t('Show the agents that work beside you, and write to them')],
    ['searchHistory', t('Search earlier prompts')],
    ['openExternalEditor', t('Write the prompt in your editor')],
    ['pasteImage', t('Paste a picture')],
    ['retryFailedPrompt', t('Try again after an error')],
    ['toggleShellInputFocus', t('Type into the running command, and back')],
    ['moveShellToBackground', t('Let the running command go on in the background')],
    ['suspend', t('Back to the shell for a while (fg returns)')],
    ['deleteWordLeft', t('Delete the word before the cursor')],
    ['deleteToLineStart', t('Delete to the start of the line')],
    ['deleteToLineEnd', t('Delete to the end of the line')],
    ['lineStart', t('Go to the start of the line')],
    ['lineEnd', t('Go to the end of the line')],
    ['interrupt', t('Cancel; twice: leave')],
    ['endOfInput', t('Leave, when the prompt is empty')],
  ];
  return rows.map(([command, description]) => ({ key: formatBinding(command), description }));
}

/** The keys worth knowing, as the help of both interfaces lists them. */
export function getHelpShortcuts(platform: NodeJS.Platform = process.platform): HelpShortcut[] {
  // Two rows depend on the platform: 'win32' gives Ctrl+Enter and Tab, any other, such as 'linux',
  // Ctrl+J and Shift+Tab. The parameter lets a caller ask for a platform other than the running
  // one.
  const isWindows = platform === 'win32';
  return [
    { key: '@', description: t('Add files or folders as context') },
    { key: '!', description: t('Run shell commands') },
    { key: '/', description: t('Open command menu') },
    { key: 'Tab', description: t('Accept ghost text or completion') },
    { key: 'Esc Esc', description: t('Empty the prompt, or go back to an earlier one') },
    { key: 'Ctrl+L', description: t('Draw the screen anew') },
    { key: 'Ctrl+Q', description: t('Queue message for the next turn') },
    { key: isWindows ? 'Ctrl+Enter' : 'Ctrl+J', description: t('Insert a newline') },
    { key: isWindows ? 'Tab' : 'Shift+Tab', description: t('Cycle approval modes') },
    { key: 'Alt+←/→', description: t('Jump through words') },
    { key: '↑/↓', description: t('Cycle prompt history') },
  ];
}
