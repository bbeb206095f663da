import { spawn } from 'node:child_process';
import path from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import { runInTerminal } from '../runtime/borrowedTerminal.ts';
import { scrubChildEnvironment } from '../runtime/envKeys.ts';
import { findExecutable, isExecutableFile } from '../utils/process/findExecutable.ts';

export const EDITOR_TYPES = [
  'vim',
  'neovim',
  'emacs',
  'vscode',
  'vscodium',
  'windsurf',
  'cursor',
  'trae',
  'zed',
] as const;
export type EditorType = (typeof EDITOR_TYPES)[number];

export const EDITOR_DISPLAY_NAMES: Readonly<Record<EditorType, string>> = {
  vim: 'Vim',
  neovim: 'Neovim',
  emacs: 'Emacs',
  vscode: 'VS Code',
  vscodium: 'VSCodium',
  windsurf: 'Windsurf',
  cursor: 'Cursor',
  trae: 'Trae',
  zed: 'Zed',
};

export interface EditorCommand {
  command: string;
  args: string[];
  /** Windows starts a script only through its shell. */
  needsShell: boolean;
}

export function isValidEditorType(value: unknown): value is EditorType {
  return EDITOR_TYPES.some(type => type === value);
}

/** Whether the editor's program is installed. */
export function checkHasEditorType(type: EditorType): boolean {
  return getEditorExecutable(type) !== undefined;
}

/** A container has no window system. */
export function allowEditorTypeInSandbox(
  type: EditorType,
  env: NodeJS.ProcessEnv = process.env,
): boolean {
  return !env['SANDBOX'] || isTerminalEditor(type);
}

export function getEditorExecutable(
  type: EditorType,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const names = editorCommands[type][platform === 'win32' ? 'win32' : 'default'];
  const found = names.find(name => findExecutable(name, process.env, platform));
  if (found || type !== 'zed' || platform !== 'darwin') return found;
  return zedBundles()
    .map(bundle => path.join(bundle, 'Contents/MacOS/cli'))
    .find(file => isExecutableFile(file));
}

/** How one file is opened; the command ends when the user has closed it. */
export function getExternalEditorCommand(
  type: string,
  filePath: string,
  platform: NodeJS.Platform = process.platform,
): EditorCommand | undefined {
  if (!isValidEditorType(type)) return undefined;
  return toCommand(type, isTerminalEditor(type) ? [filePath] : [filePath, '--wait'], platform);
}

export function getDiffCommand(
  type: EditorType,
  oldPath: string,
  newPath: string,
  platform: NodeJS.Platform = process.platform,
): EditorCommand | undefined {
  return toCommand(type, diffArguments(type, oldPath, newPath), platform);
}

/**
 * Completes when the user has finished. The new file then holds what they made of it. The callbacks
 * are for editors that need the terminal: only those are opened and closed in it.
 */
export async function openDiff(
  oldPath: string,
  newPath: string,
  type: EditorType,
  onEditorClose: () => void,
  onEditorOpen: () => void = () => {},
): Promise<void> {
  const diff = getDiffCommand(type, oldPath, newPath);
  if (!diff) {
    log.error('No diff tool available. Install a supported editor.');
    return;
  }
  const { command, args } = toStartable(diff);
  const options = {
    stdio: 'inherit',
    shell: diff.needsShell,
    env: scrubChildEnvironment(process.env),
  } as const;
  if (!isTerminalEditor(type)) {
    await new Promise<void>((resolve, reject) => {
      const child = spawn(command, args, options);
      child.once('error', reject);
      child.once('close', code => {
        if (code === 0) resolve();
        else reject(new Error(`${type} exited with code ${code}`));
      });
    });
    return;
  }
  try {
    onEditorOpen();
    // The interface must not draw while the editor has the terminal, so everything waits.
    const { error, status } = runInTerminal(command, args, options);
    if (error) throw error;
    if (status !== 0) throw new Error(`${type} exited with code ${status}`);
  } catch (error) {
    log.error('The external editor failed:', error);
    throw error;
  } finally {
    onEditorClose();
  }
}

/** A shell gets one line, in which every word is quoted: `&` in a path would start a second command. */
export function toStartable({ command, args, needsShell }: EditorCommand): {
  command: string;
  args: string[];
} {
  if (!needsShell) return { command, args };
  const line = [command, ...args].map(word => `"${word.replaceAll('"', '""')}"`).join(' ');
  return { command: line, args: [] };
}

function isTerminalEditor(type: EditorType): boolean {
  return type === 'vim' || type === 'neovim' || type === 'emacs';
}

function toCommand(
  type: EditorType,
  args: string[],
  platform: NodeJS.Platform,
): EditorCommand | undefined {
  const command = getEditorExecutable(type, platform);
  if (!command) return undefined;
  return { command, args, needsShell: platform === 'win32' && /\.(?:cmd|bat)$/i.test(command) };
}

function diffArguments(type: EditorType, oldPath: string, newPath: string): string[] {
  if (type === 'emacs') {
    return ['--eval', `(ediff ${JSON.stringify(oldPath)} ${JSON.stringify(newPath)})`];
  }
  if (!isTerminalEditor(type)) return ['--wait', '--diff', oldPath, newPath];
  // The old file is for looking only; the cursor starts in the new one.
  return ['-d', '-c', 'setlocal readonly nomodifiable | wincmd l', oldPath, newPath];
}

function zedBundles(): string[] {
  const names = ['Zed.app', 'Zed Preview.app', 'Zed Nightly.app'];
  const folders = ['/Applications', path.join(process.env['HOME'] ?? '', 'Applications')];
  return folders.flatMap(folder => names.map(name => path.join(folder, name)));
}

/** The first name that exists on the search path is taken. */
export const editorCommands: Readonly<
  Record<EditorType, { win32: readonly string[]; default: readonly string[] }>
> = {
  vim: { win32: ['vim'], default: ['vim'] },
  neovim: { win32: ['nvim'], default: ['nvim'] },
  emacs: { win32: ['emacs.exe'], default: ['emacs'] },
  vscode: { win32: ['code.cmd'], default: ['code'] },
  vscodium: { win32: ['codium.cmd'], default: ['codium'] },
  windsurf: { win32: ['windsurf.cmd', 'windsurf'], default: ['windsurf'] },
  cursor: { win32: ['cursor.cmd', 'cursor'], default: ['cursor'] },
  trae: { win32: ['trae.cmd', 'trae'], default: ['trae'] },
  zed: { win32: ['zed'], default: ['zed', 'zeditor'] },
};

const log = createDebugLogger('EDITOR');
