// Bundled into the small script that starts the program, so it imports as little as possible.
import { homedir, userInfo } from 'node:os';
import { join, parse, resolve } from 'node:path';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { parseEnvText } from '../../utils/text/envText.ts';

export const TARN_DIR = '.tarn';

/** What must be known before any settings file can be found. */
export const HOME_BOOTSTRAP_KEYS = ['TARN_HOME', 'TARN_RUNTIME_DIR'] as const;

/**
 * Users often write `TARN_HOME` only into a `.env` file. Read from there into the environment, it
 * gives every later step and every child process the same folder.
 */
export function preResolveTarnHome(): void {
  if (process.env['TARN_HOME'] !== undefined) return;
  const home = getHomeDir();
  for (const file of [join(home, TARN_DIR, '.env'), join(home, '.env')]) {
    const value = readHomeEnvFile(file)?.['TARN_HOME'];
    if (value) {
      process.env['TARN_HOME'] = value;
      return;
    }
  }
}

/** The absolute per-user folder, read from the environment at each call. */
export function resolveTarnHome(): string {
  const override = process.env['TARN_HOME'];
  return override ? resolvePath(override) : join(getHomeDir(), TARN_DIR);
}

/** The variables of a home `.env` file, or nothing when it can't be read. */
export function readHomeEnvFile(file: string): Record<string, string> | undefined {
  try {
    // Written like YAML, the folder was silently ignored, and state landed in the default one.
    const text = readRegularText(file).replace(COLON_ASSIGNMENT, '$1=');
    return parseEnvText(text);
  } catch {
    return undefined;
  }
}

const COLON_ASSIGNMENT = /^(\uFEFF?[ \t]*(?:export[ \t]+)?TARN_HOME):[ \t]+/gm;

/** An absolute path: `~` is the home folder, a relative path starts at `base`. */
export function resolvePath(path: string, base = ''): string {
  if (path === '~' || path.startsWith('~/') || path.startsWith('~\\')) {
    return join(getHomeDir(), ...path.slice(1).split(/[\\/]+/));
  }
  return resolve(base, path);
}

/**
 * An account without a home folder gets the root folder, as containers do. A folder that other
 * people can write to would let them plant settings.
 */
export function getHomeDir(): string {
  try {
    return homedir() || userInfo().homedir || parse(process.cwd()).root;
  } catch {
    return parse(process.cwd()).root;
  }
}
