import { getHomeDir } from '../../config/storage/homeFolder.ts';
import { execCommand, resolveCommandPath } from './processRunner.ts';

export interface CommandAvailability {
  available: boolean;
  /** Why looking for it failed. */
  error?: Error;
}

export async function isCommandAvailable(command: string): Promise<CommandAvailability> {
  const { path, error } = await resolveCommandPath(command);
  return { available: path !== '', ...(error && { error }) };
}

/** Such as `2.39.5`; `unknown` when there is no git. */
export async function getGitVersion(): Promise<string> {
  const text = await readVersion('git');
  return text.replace(/^git version /, '');
}

/** The version of npm; `unknown` when it is missing. */
export function getPackageManagerVersion(): Promise<string> {
  return readVersion('npm');
}

async function readVersion(program: string): Promise<string> {
  try {
    // On Windows npm is a script, which only a shell can start.
    const [file = '', ...args] =
      process.platform === 'win32'
        ? ['cmd', '/d', '/c', program, '--version']
        : [program, '--version'];
    // Files of a project may choose which `npm` runs there.
    const { stdout } = await execCommand(file, args, { timeout: TIMEOUT_MS, cwd: getHomeDir() });
    return stdout.trim() || UNKNOWN;
  } catch {
    return UNKNOWN;
  }
}

const UNKNOWN = 'unknown';
const TIMEOUT_MS = 5_000;
