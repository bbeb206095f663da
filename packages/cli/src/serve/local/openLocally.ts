/** Opens folders on the daemon's machine, for the user who sits there. */
import { type SpawnOptions, spawn } from 'node:child_process';
import { realpath, stat } from 'node:fs/promises';
import { basename, dirname, extname } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { launchDetached } from '@tarn-code/core/utils/process/openBrowser';
import { type Desktop, findTerminal, hasDisplay, readDesktop } from './desktop.ts';

/** In the file manager. For a file it opens the folder in which that lies. */
export async function openPathLocally(
  path: string,
  desktop: Desktop = readDesktop(),
): Promise<void> {
  await explainFailure(async () => {
    const folder = await findPlainFolder(path, desktop);
    const { platform } = desktop;
    if (platform === 'darwin') return runOpener('open', [folder], desktop);
    if (platform === 'linux') return runOpener('xdg-open', [folder], desktop);
    if (platform !== 'win32') {
      throw new LocalPathOpenUnavailableError(`Local path open is not supported on ${platform}`);
    }
    // It would take a comma for the end of the path, and says always that it has failed.
    const options = { windowsVerbatimArguments: true, ignoresExitCode: true };
    // Node passes verbatim arguments on without quoting them, so the quotes are set here. A
    // Windows path can't contain one itself.
    return runOpener('explorer.exe', [`"${folder}"`], desktop, options);
  });
}

export async function openTerminalLocally(
  path: string,
  desktop: Desktop = readDesktop(),
): Promise<void> {
  await explainFailure(async () => {
    const folder = await findPlainFolder(path, desktop);
    const { platform } = desktop;
    if (platform === 'darwin') return runOpener('open', ['-a', 'Terminal', folder], desktop);
    if (platform === 'linux') return openLinuxTerminal(folder, desktop);
    if (platform === 'win32') return openWindowsTerminal(folder, desktop);
    throw new LocalPathOpenUnavailableError(`Local terminal open is not supported on ${platform}`);
  });
}

/**
 * Files come from repositories of strangers, and the desktop would start many of them as programs. To macOS
 * a program is a folder, too: `Game.app`.
 */
async function findPlainFolder(path: string, { platform }: Desktop): Promise<string> {
  // Links are resolved first, so that the checks below see the real name: a link `docs` could lead
  // to `Game.app`.
  const real = await realpath(path);
  let folder = (await stat(real)).isDirectory() ? real : dirname(real);
  // Climbs until the name has no extension: `/w/Game.app/Extra.bundle` gives `/w/Game.app`, then
  // `/w`. A plain folder such as `site.v2` is also shown by its parent. The loop ends at the root
  // at the latest, which has no extension.
  while (platform === 'darwin' && extname(folder) !== '') folder = dirname(folder);
  return folder;
}

async function openLinuxTerminal(folder: string, desktop: Desktop): Promise<void> {
  if (!hasDisplay(desktop)) throw new LocalPathOpenUnavailableError('No display server available');
  const program = findTerminal(desktop);
  if (!program) throw new LocalPathOpenUnavailableError('No terminal emulator found on PATH');
  // The program may be a full path: `/usr/bin/konsole` is looked up as `konsole`.
  const describeFolder = TERMINAL_ARGUMENTS[basename(program)];
  // The second `sh` becomes `$0` and the folder `$1`. The path is thus never part of the script's
  // text, and quotes or `$(...)` in it are not run.
  const args = describeFolder?.(folder) ?? ['-e', 'sh', '-c', ENTER_SCRIPT, 'sh', folder];
  await launchDetached(program, args, desktop.env);
}

const TERMINAL_ARGUMENTS: Readonly<Record<string, (folder: string) => string[]>> = {
  'gnome-terminal': folder => [`--working-directory=${folder}`],
  // It takes a command in one piece only.
  'xfce4-terminal': folder => [`--working-directory=${folder}`],
  konsole: folder => ['--workdir', folder],
};
/**
 * The user's shell replaces `sh` in the same process, and `/bin/sh` serves where SHELL is unset or
 * empty. If `cd` fails, no shell is started in a wrong folder.
 */
const ENTER_SCRIPT = 'cd "$1" && exec "${SHELL:-/bin/sh}"';

async function openWindowsTerminal(folder: string, desktop: Desktop): Promise<void> {
  const ignoresExitCode = true;
  try {
    // Because the exit code is ignored, only a program that can't be started, such as a missing
    // `wt.exe`, leads to PowerShell below.
    await runOpener('wt.exe', ['-d', folder], desktop, { ignoresExitCode });
  } catch {
    // The folder travels in an environment variable, so PowerShell takes it as a value and doesn't
    // parse it as code.
    const command = 'Start-Process cmd.exe -WorkingDirectory "$env:TARN_LOCAL_OPEN_DIR"';
    const args = ['-NoProfile', '-STA', '-Command', command];
    const env = { ...desktop.env, TARN_LOCAL_OPEN_DIR: folder };
    await runOpener('powershell.exe', args, { ...desktop, env }, { ignoresExitCode });
  }
}

interface OpenerOptions extends Pick<SpawnOptions, 'windowsVerbatimArguments'> {
  ignoresExitCode?: boolean;
}

/** Some openers end at once, others are the file manager itself: who still runs after a while has worked. */
function runOpener(
  command: string,
  args: readonly string[],
  { env }: Desktop,
  { ignoresExitCode = false, ...options }: OpenerOptions = {},
): Promise<void> {
  // The arguments go to the program as a list, without a shell between. Detached and without
  // shared streams, it can outlive the daemon.
  const child = spawn(command, args, {
    ...options,
    detached: true,
    stdio: 'ignore',
    env: scrubChildEnvironment(env, {}),
  });
  child.unref();
  return new Promise((resolve, reject) => {
    // A promise settles only once, so a failure after this time changes nothing any more.
    const timer = setTimeout(resolve, OPEN_WAIT_MS);
    // A missing program is reported by this event, not by an exception from spawn(). Without a
    // listener the event would be thrown and could end the daemon.
    child.on('error', reject);
    // `code` is null when a signal has ended the program, hence "killed" in the message.
    child.on('exit', code => {
      if (code === 0 || ignoresExitCode) resolve();
      else reject(new Error(`${command} has failed (${code ?? 'killed'}).`));
    });
    child.on('exit', () => clearTimeout(timer));
    child.on('error', () => clearTimeout(timer));
  });
}

/**
 * Turns each failure into one error with status 409 that keeps the message, for instance the
 * ENOENT of a missing path. Errors that are already of this class pass unchanged, so their reason
 * isn't wrapped twice.
 */
async function explainFailure(open: () => Promise<void>): Promise<void> {
  try {
    await open();
  } catch (error) {
    if (error instanceof LocalPathOpenUnavailableError) throw error;
    throw new LocalPathOpenUnavailableError(getErrorMessage(error));
  }
}

class LocalPathOpenUnavailableError extends ServeError {
  override readonly name = 'LocalPathOpenUnavailableError';

  constructor(reason: string) {
    super(reason, { status: 409, code: 'local_open_unavailable' });
  }
}

const OPEN_WAIT_MS = 5_000;
