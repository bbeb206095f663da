/** Which program edits a text for the user, and how it gets the terminal. */
import {
  type EditorCommand,
  type EditorType,
  getEditorExecutable,
  getExternalEditorCommand,
  toStartable,
} from '@tarn-code/core/ide/externalEditors';
import { runInTerminal } from '@tarn-code/core/runtime/borrowedTerminal';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';

/** A program, or the words "open -t" for the text editor of macOS. */
export function getEditorCommand(
  preferredEditor: EditorType | undefined,
  platform: NodeJS.Platform = process.platform,
): string {
  if (preferredEditor) {
    const executable = getEditorExecutable(preferredEditor, platform);
    if (executable) return executable;
    throw new Error(
      `No available editor found for ${preferredEditor}. Please install a supported editor or set a different preferredEditor in settings.`,
    );
  }
  if (platform === 'darwin') return MAC_TEXT_EDITOR;
  if (platform === 'win32') return 'notepad';
  return process.env['VISUAL'] || process.env['EDITOR'] || 'vi';
}

const MAC_TEXT_EDITOR = 'open -t';

/** What is started for a file. A preferred editor is told to wait until the file is closed. */
export function buildEditorCommand(
  file: string,
  preferredEditor: EditorType | undefined,
  platform: NodeJS.Platform = process.platform,
): EditorCommand {
  const command = getEditorCommand(preferredEditor, platform);
  const preferred = preferredEditor && getExternalEditorCommand(preferredEditor, file, platform);
  if (preferred) return preferred;
  if (command === MAC_TEXT_EDITOR) {
    // It would return at once: so wait for an editor of its own, until the user quits that.
    return { command: 'open', args: ['-W', '-n', '-t', file], needsShell: false };
  }
  const needsShell = platform === 'win32' && /\.(?:cmd|bat)$/i.test(command);
  // EDITOR="code --wait", while a path may have blanks, too.
  const [program = command, ...options] =
    platform === 'win32' || findExecutable(command) ? [command] : command.trim().split(/\s+/);
  return { command: program, args: [...options, file], needsShell };
}

/** How the interface gives its terminal away and takes it back. */
export interface TerminalModes {
  leave: () => void;
  enter: () => void;
}

/** Blocks until the editor has ended: nothing may be drawn over it. */
export function runEditor(editor: EditorCommand, terminal: TerminalModes): void {
  terminal.leave();
  try {
    const { command, args } = toStartable(editor);
    const { error, status } = runInTerminal(command, args, {
      stdio: 'inherit',
      shell: editor.needsShell,
      env: scrubChildEnvironment(process.env),
    });
    if (error) throw error;
    if (typeof status === 'number' && status !== 0) {
      throw new Error(`Editor exited with status ${status}`);
    }
  } finally {
    terminal.enter();
  }
}
