/** Lets the user call an installation by its name: a command in `~/.local/bin`, and that folder in PATH. */
import { existsSync, lstatSync, readFileSync, realpathSync } from 'node:fs';
import { appendFile, mkdir, readFile, rm } from 'node:fs/promises';
import { delimiter, dirname, join } from 'node:path';
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFile } from '@tarn-code/core/utils/files/atomicWrite';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { updateEventEmitter } from '../updateEvents.ts';

export interface FirstTimeSetup {
  wrapperCreated: boolean;
  wrapperPath?: string;
  /** The command there starts something else. */
  wrapperNeedsAttention?: boolean;
  shellPathUpdate?: { rcFile?: string; blockAdded: boolean; error?: string };
}

const BLOCK_BEGIN = '# Tarn Code PATH block begin';
const BLOCK_END = '# Tarn Code PATH block end';

/** Does nothing where `tarn` starts this installation already. Says what it has changed. */
export async function setUpCommand(
  installDir: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<FirstTimeSetup> {
  const known = findExecutable('tarn', env);
  if (process.platform === 'win32' || (known && startsInstallation(known, installDir))) {
    return { wrapperCreated: false };
  }
  const folder = join(getHomeDir(), '.local', 'bin');
  const wrapperPath = join(folder, 'tarn');
  // Also a link that leads nowhere any more is the user's.
  if (lstatSync(wrapperPath, { throwIfNoEntry: false })) {
    const wrapperNeedsAttention = !startsInstallation(wrapperPath, installDir);
    return { wrapperCreated: false, wrapperPath, wrapperNeedsAttention };
  }
  try {
    await mkdir(folder, { recursive: true });
    await atomicWriteFile(wrapperPath, buildWrapper(installDir), { mode: 0o755, noFollow: true });
  } catch (error) {
    // The user has started the program somehow, and wants the new version.
    logger.warn(`${wrapperPath} could not be written:`, error);
    return { wrapperCreated: false };
  }
  const isInPath = (env['PATH'] ?? '').split(delimiter).includes(folder);
  return {
    wrapperCreated: true,
    wrapperPath,
    ...(!isInPath && { shellPathUpdate: await addToShellPath(env['SHELL'] ?? '') }),
  };
}

function startsInstallation(command: string, installDir: string): boolean {
  try {
    if (realpathSync(command) === realpathSync(join(installDir, 'bin', 'tarn'))) return true;
    const text = readFileSync(command, 'utf8');
    return [quoteForShell(installDir), `${installDir}/bin/`].some(path => text.includes(path));
  } catch {
    return false;
  }
}

/** Two renames put a new version in place. After a kill between them the old one comes back. */
export function buildWrapper(installDir: string): string {
  return `#!/bin/sh
dir=${quoteForShell(installDir)}
for old in "$dir".old-*; do
  [ -d "$dir" ] || mv "$old" "$dir"
done
exec "$dir/bin/tarn" "$@"
`;
}

async function addToShellPath(shell: string): Promise<FirstTimeSetup['shellPathUpdate']> {
  const rcFile = join(getHomeDir(), getRcFile(shell));
  try {
    const text = (await readTextIfPresent(rcFile)) ?? '';
    if (text.includes(BLOCK_BEGIN)) return { rcFile, blockAdded: false };
    const line = shell.endsWith('fish')
      ? 'fish_add_path "$HOME/.local/bin"'
      : 'export PATH="$HOME/.local/bin:$PATH"';
    const gap = text === '' || text.endsWith('\n') ? '\n' : '\n\n';
    await mkdir(dirname(rcFile), { recursive: true });
    // Many keep these files elsewhere, and have a link here.
    await appendFile(rcFile, `${gap}${BLOCK_BEGIN}\n${line}\n${BLOCK_END}\n`);
    return { rcFile, blockAdded: true };
  } catch (error) {
    return { rcFile, blockAdded: false, error: getErrorMessage(error) };
  }
}

function getRcFile(shell: string): string {
  if (shell.endsWith('zsh')) return '.zshrc';
  if (shell.endsWith('fish')) return join('.config', 'fish', 'config.fish');
  if (!shell.endsWith('bash')) return '.profile';
  return process.platform === 'darwin' ? '.bash_profile' : '.bashrc';
}

/** What the set-up has changed on the machine, for the user to know. */
export function describeSetup({
  wrapperCreated,
  wrapperPath,
  shellPathUpdate,
}: FirstTimeSetup): string[] {
  return [
    ...(wrapperCreated ? [`${wrapperPath} starts this installation from now on.`] : []),
    ...(shellPathUpdate?.blockAdded
      ? [`${shellPathUpdate.rcFile} adds ~/.local/bin to PATH in new shells.`]
      : []),
  ];
}

/** Tells the user what only he can put right, and gives the texts. */
export function surfaceBinWrapperWarnings({
  wrapperNeedsAttention,
  wrapperPath,
  shellPathUpdate,
}: FirstTimeSetup): string[] {
  const messages: string[] = [];
  if (wrapperNeedsAttention && wrapperPath) {
    messages.push(
      `Update completed, but the existing wrapper at ${wrapperPath} does not point to this standalone installation.`,
    );
  }
  if (shellPathUpdate?.error && shellPathUpdate.rcFile) {
    messages.push(
      `Update completed, but ${shellPathUpdate.rcFile} could not be updated. Add ~/.local/bin to PATH manually.`,
    );
  }
  for (const message of messages) {
    logger.warn(message);
    updateEventEmitter.emit('update-info', { message });
  }
  return messages;
}

export async function cleanupFirstTimeMigrationArtifacts({
  wrapperCreated,
  wrapperPath,
  shellPathUpdate,
}: FirstTimeSetup): Promise<void> {
  if (wrapperCreated && wrapperPath) {
    await rm(wrapperPath, { force: true }).catch(error =>
      logger.debug('Failed to roll back bin wrapper:', error),
    );
  }
  if (shellPathUpdate?.blockAdded && shellPathUpdate.rcFile) {
    await cleanupShellPathBlock(shellPathUpdate.rcFile);
  }
}

/** Takes the first block out of a start-up file of the shell. */
export async function cleanupShellPathBlock(rcFile: string): Promise<void> {
  try {
    if (!existsSync(rcFile)) return;
    // Whatever else the file holds comes back byte for byte.
    const text = await readFile(rcFile, 'latin1');
    const begin = text.indexOf(BLOCK_BEGIN);
    const end = text.indexOf(BLOCK_END, begin);
    if (begin < 0 || end < 0) return;
    const before = text.slice(0, begin).replace(/\n$/, '');
    const after = text.slice(end + BLOCK_END.length).replace(/^\n/, '');
    // Without the empty line above the block, two commands would become one.
    const gap = before === '' || after === '' || before.endsWith('\n') ? '' : '\n';
    await atomicWriteFile(rcFile, before + gap + after, { encoding: 'latin1' });
  } catch (error) {
    logger.debug('Failed to roll back shell rc PATH block:', error);
  }
}

const logger = createDebugLogger('UPDATE');
