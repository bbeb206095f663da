import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { readChangeableText } from '@tarn-code/core/utils/files/regularFile';
import { t } from '../../../i18n/translate.ts';
import {
  backupFile,
  detectTerminal,
  getVSCodeStyleConfigDir,
  type HostEditor,
} from './hostEditor.ts';
import { addNewlineBindings, createBinding, NEWLINE_KEYS } from './keyBindings.ts';

export interface TerminalSetupResult {
  success: boolean;
  message: string;
}

/** Lets Shift+Enter and Ctrl+Enter begin a new line of the prompt. */
export async function terminalSetup(): Promise<TerminalSetupResult> {
  const { isKittyProtocolEnabled } = await import('../../../ui/terminal/kittyProtocol.ts');
  if (isKittyProtocolEnabled()) {
    return {
      success: true,
      message: t(
        'Your terminal is already configured for an optimal experience with multiline input (Shift+Enter and Ctrl+Enter).',
      ),
    };
  }
  const editor = await detectTerminal();
  if (editor) return configureEditor(editor);
  return {
    success: false,
    message: t(
      'Could not detect terminal type. Supported terminals: VS Code, Cursor, Windsurf, and Trae.',
    ),
  };
}

const EDITORS: Readonly<Record<HostEditor, { name: string; folder: string }>> = {
  vscode: { name: 'VS Code', folder: 'Code' },
  cursor: { name: 'Cursor', folder: 'Cursor' },
  windsurf: { name: 'Windsurf', folder: 'Windsurf' },
  trae: { name: 'Trae', folder: 'Trae' },
};

export async function configureEditor(editor: HostEditor): Promise<TerminalSetupResult> {
  const { name, folder: appFolder } = EDITORS[editor];
  const folder = getVSCodeStyleConfigDir(appFolder);
  // The terminal of a remote window runs here, but its editor and the bindings are elsewhere.
  if (!folder || !existsSync(folder)) {
    return failWithLines(t('The settings of {{name}} are not on this machine.', { name }));
  }
  const file = join(folder, 'keybindings.json');
  try {
    const before = existsSync(file) ? readChangeableText(file) : undefined;
    const change = addNewlineBindings(before ?? '');
    if (!change) return failWithLines(t('{{file}} could not be read as a list.', { file }));
    const { text, takenKeys } = change;
    const isChanged = text !== (before ?? '');
    if (isChanged) {
      if (before !== undefined) await backupFile(file);
      await atomicWriteFile(file, text);
    }
    const taken = takenKeys.length > 0 ? describeTaken(takenKeys) : undefined;
    const done = isChanged
      ? t('Key bindings for new lines were added to {{file}}', { file })
      : taken
        ? undefined
        : t('The key bindings for new lines are there already.');
    return {
      success: takenKeys.length < NEWLINE_KEYS.length,
      message: [done, taken].filter(Boolean).join('\n'),
    };
  } catch (error) {
    return failWithLines(getErrorMessage(error));
  }
}

function describeTaken(keys: readonly string[]): string {
  return t('These keys do something else already and were left alone: {{keys}}', {
    keys: keys.join(', '),
  });
}

function failWithLines(reason: string): TerminalSetupResult {
  const lines = NEWLINE_KEYS.map(key => JSON.stringify(createBinding(key))).join(',\n');
  const hint = t('Put these lines into the list of its key bindings (keybindings.json):');
  return { success: false, message: `${reason}\n${hint}\n${lines}` };
}
