/** The desktop's own dialog for a folder, on the machine of the daemon. */
import { statSync } from 'node:fs';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';
import { execCommand } from '@tarn-code/core/utils/process/processRunner';

type Environment = Readonly<Record<string, string | undefined>>;

export interface MacOsSessionUids {
  process?: number | undefined;
  /** Of the user who sits at the machine. */
  console?: number | undefined;
}

export function isNativeDirectoryPickerAvailable(
  env: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
  uids?: MacOsSessionUids,
): boolean {
  if (platform === 'linux') {
    const hasDisplay = Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY']);
    return hasDisplay && findExecutable('zenity', env) !== undefined;
  }
  return hasGuiSession(env, platform, uids) ?? false;
}

/** Nothing where it can't be told. */
export function hasGuiSession(
  env: Environment,
  platform: NodeJS.Platform,
  uids?: MacOsSessionUids,
): boolean | undefined {
  if (platform === 'win32') {
    const session = env['SESSIONNAME']?.trim().toLowerCase() ?? '';
    return session !== '' && session !== 'services';
  }
  if (platform !== 'darwin') return undefined;
  const { process: own = 0, console: atConsole } = uids ?? readMacOsSessionUids();
  return own > 0 && own === atConsole && !env['SSH_CONNECTION'] && !env['SSH_TTY'];
}

function readMacOsSessionUids(): MacOsSessionUids {
  const atConsole = statSync('/dev/console', { throwIfNoEntry: false })?.uid;
  return { process: process.getuid?.(), console: atConsole };
}

/** Nothing when the user has closed the dialog. It is closed for him when nobody waits for it any more. */
export async function pickDirectory(
  signal: AbortSignal,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string | undefined> {
  const [program, ...args] = DIALOGS[process.platform] ?? [];
  if (program === undefined) throw new Error(`There is no dialog on ${process.platform}.`);
  const { stdout, stderr, code } = await execCommand(program, args, {
    signal,
    env: scrubChildEnvironment(env),
    preserveOutputOnError: true,
  });
  if (code === 0) return stdout.replace(/\r?\n$/, '') || undefined;
  // Both dialogs end with 1 then, but AppleScript does so for every failure.
  const isCancelled = code === 1 && (process.platform !== 'darwin' || stderr.includes('-128'));
  if (isCancelled || signal.aborted) return undefined;
  throw new Error(`${program} has ended with ${code}: ${stderr.trim()}`);
}

const TITLE = 'Choose a project';
const WINDOWS_SCRIPT = [
  'Add-Type -AssemblyName System.Windows.Forms',
  '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
  '$dialog = New-Object System.Windows.Forms.FolderBrowserDialog',
  `$dialog.Description = '${TITLE}'`,
  "if ($dialog.ShowDialog() -eq 'OK') { [Console]::Out.Write($dialog.SelectedPath) }",
].join('; ');
const DIALOGS: Readonly<Partial<Record<NodeJS.Platform, readonly string[]>>> = {
  linux: ['zenity', '--file-selection', '--directory', `--title=${TITLE}`],
  darwin: ['osascript', '-e', `POSIX path of (choose folder with prompt "${TITLE}")`],
  win32: ['powershell.exe', '-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT],
};
