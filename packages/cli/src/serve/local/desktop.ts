/** What the desktop of the daemon's machine can do for its user, if there is one in front of it. */
import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';

export interface Desktop {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  /** On macOS: who runs the daemon, and who is logged in at the screen. */
  uids: { own: number | undefined; console: number | undefined };
}

export function readDesktop(): Desktop {
  const { platform, env } = process;
  const console =
    platform === 'darwin' ? statSync('/dev/console', { throwIfNoEntry: false })?.uid : undefined;
  return { platform, env, uids: { own: process.getuid?.(), console } };
}

/** Nothing where that can't be told. */
export function hasGuiSession({ platform, env, uids }: Desktop): boolean | undefined {
  if (platform === 'win32') {
    const session = env['SESSIONNAME']?.trim().toLowerCase();
    return Boolean(session) && session !== 'services';
  }
  if (platform !== 'darwin') return undefined;
  const isOwnScreen = uids.own !== undefined && uids.own > 0 && uids.own === uids.console;
  return isOwnScreen && !env['SSH_CONNECTION'] && !env['SSH_TTY'];
}

export function isNativeDirectoryPickerAvailable(desktop: Desktop = readDesktop()): boolean {
  return hasGuiSession(desktop) ?? canStart(desktop, ['zenity']);
}

export function isLocalPathOpenAvailable(desktop: Desktop = readDesktop()): boolean {
  return hasGuiSession(desktop) ?? canStart(desktop, ['xdg-open']);
}

export function isLocalTerminalAvailable(desktop: Desktop = readDesktop()): boolean {
  return hasGuiSession(desktop) ?? canStart(desktop, listTerminals(desktop));
}

function canStart(desktop: Desktop, names: readonly string[]): boolean {
  return desktop.platform === 'linux' && hasDisplay(desktop) && Boolean(findFirst(desktop, names));
}

export function hasDisplay({ env }: Pick<Desktop, 'env'>): boolean {
  return Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY']);
}

/** The user's own choice comes first. */
export function findTerminal(desktop: Desktop): string | undefined {
  return findFirst(desktop, listTerminals(desktop));
}

function listTerminals({ env }: Desktop): string[] {
  return [...(env['TERMINAL'] ? [env['TERMINAL']] : []), ...LINUX_TERMINALS];
}

function findFirst({ env }: Desktop, names: readonly string[]): string | undefined {
  for (const name of names) {
    // Programs of a relative path would be looked for in the project.
    const found = isAbsolute(name) ? name : !name.includes('/') && findExecutable(name, env);
    if (found) return found;
  }
  return undefined;
}

const LINUX_TERMINALS = [
  'x-terminal-emulator',
  'gnome-terminal',
  'konsole',
  'xfce4-terminal',
  'kitty',
  'alacritty',
  'xterm',
];
