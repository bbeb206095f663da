/** Which editor's terminal this is, and where that editor keeps its key bindings. */
import { copyFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';

export type HostEditor = 'vscode' | 'cursor' | 'windsurf' | 'trae';

/** The variables know best. Some editors set none, and then the programs above this one tell. */
export async function detectTerminal(
  env: NodeJS.ProcessEnv = process.env,
): Promise<HostEditor | undefined> {
  const askPass = env['VSCODE_GIT_ASKPASS_MAIN']?.toLowerCase() ?? '';
  if (env['CURSOR_TRACE_ID'] || askPass.includes('cursor')) return 'cursor';
  if (askPass.includes('windsurf')) return 'windsurf';
  if (env['TERM_PRODUCT']?.toLowerCase().includes('trae')) return 'trae';
  if (env['TERM_PROGRAM'] === 'vscode' || env['VSCODE_GIT_IPC_HANDLE']) return 'vscode';
  if (process.platform === 'win32') return undefined;
  try {
    return await findEditorAbove(process.ppid);
  } catch (error) {
    debugLogger.warn('Parent process detection failed:', error);
    return undefined;
  }
}

async function findEditorAbove(firstPid: number): Promise<HostEditor | undefined> {
  let pid = firstPid;
  for (let level = 0; level < MAX_ANCESTORS && pid > 1; level++) {
    const { stdout } = await execCommand('ps', ['-o', 'ppid=,comm=', '-p', String(pid)], {
      timeout: 5_000,
    });
    const [, parent = '', name = ''] = /^[ \t]*(\d+)[ \t]+(.*)$/m.exec(stdout) ?? [];
    const editor = EDITOR_NAMES.find(([, pattern]) => pattern.test(name))?.[0];
    if (editor) return editor;
    pid = Number(parent);
  }
  return undefined;
}

const MAX_ANCESTORS = 6;
const EDITOR_NAMES: ReadonlyArray<readonly [HostEditor, RegExp]> = [
  ['windsurf', /windsurf|Windsurf/],
  ['cursor', /cursor|Cursor/],
  ['vscode', /code|Code/],
  ['trae', /trae|Trae/],
];

/** Nothing where the system does not say. */
export function getVSCodeStyleConfigDir(
  appName: string,
  { platform = process.platform, env = process.env, home = homedir() } = {},
): string | undefined {
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', appName, 'User');
  if (platform !== 'win32') return join(home, '.config', appName, 'User');
  const { APPDATA: appData } = env;
  return appData ? join(appData, appName, 'User') : undefined;
}

/** Lays a copy beside a file. A copy that fails is no reason to stop. */
export async function backupFile(filePath: string): Promise<void> {
  const time = new Date().toISOString().replace(/[:.]/g, '-');
  try {
    await copyFile(filePath, `${filePath}.backup.${time}`);
  } catch (error) {
    debugLogger.warn(`Failed to create backup of ${filePath}:`, error);
  }
}

const debugLogger = createDebugLogger('TERMINAL_SETUP');
