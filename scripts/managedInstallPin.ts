import { isAbsolute, resolve } from 'node:path';

/** The installation that a managed update wants to be started. */
export interface ManagedNpmPin {
  /** Null: the copy that came with the package manager. */
  version: string | null;
  updateRoot: string;
}

/**
 * Reads the pin from the environment. One that was meant for another copy of the program, or that
 * is malformed in any way, does not exist.
 */
export function getManagedNpmPin(
  currentEntryPath: string,
  text: string | undefined = process.env['TARN_CODE_MANAGED_NPM_PIN'],
): ManagedNpmPin | undefined {
  try {
    const { bootstrap, updateRoot, version } = JSON.parse(text ?? '');
    if (bootstrap !== currentEntryPath) return undefined;
    if (typeof updateRoot !== 'string' || !isAbsolute(updateRoot)) return undefined;
    if (resolve(updateRoot) !== updateRoot) return undefined;
    const isVersion = version === null || (typeof version === 'string' && VERSION.test(version));
    return isVersion ? { version, updateRoot } : undefined;
  } catch {
    return undefined;
  }
}

const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/;
