import { basename, dirname, join, normalize } from 'node:path';
import {
  getHomeDir,
  HOME_BOOTSTRAP_KEYS,
  readHomeEnvFile,
  TARN_DIR,
} from '@tarn-code/core/config/storage/homeFolder';
import { Storage } from '@tarn-code/core/config/storage/storage';
import {
  isHardcodedProjectEnvExclusion,
  isLoaderEnvKey,
  isPrivateProvenanceEnvKey,
  mayProjectSetEnvKey,
} from '@tarn-code/core/runtime/envKeys';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { parseEnvText } from '@tarn-code/core/utils/text/envText';

export interface ParsedEnvFile {
  path: string;
  parsedEnv: Record<string, string>;
  /** One of the user's own files. */
  isHomeScopedEnvFile: boolean;
  /** The user's own, or written for this system alone: it lies in a `.tarn` folder. */
  isTarnScopedEnvFile: boolean;
}

export interface ParsedEnvFiles {
  files: ParsedEnvFile[];
  readFailed: boolean;
  readFailures: Array<{ path: string; message: string }>;
}

/** Keys that entered the environment from `.env` files. */
export const dotEnvSourcedKeys = new Set<string>();

/** Keys that entered the environment from the settings. */
export const settingsEnvSourcedKeys = new Set<string>();

/** Tells what a repository may have chosen from what the operator has set. */
export function isFileSourcedEnvKey(
  key: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const sources = [dotEnvSourcedKeys, settingsEnvSourcedKeys];
  if (sources.some(keys => keys.has(key))) return true;
  if (platform !== 'win32') return false;
  const name = key.toUpperCase();
  return sources.some(keys => [...keys].some(sourced => sourced.toUpperCase() === name));
}

export function getUserLevelEnvPaths(): Set<string> {
  const home = getHomeDir();
  const folders = [home, Storage.getGlobalTarnDir(), join(home, TARN_DIR)];
  return new Set(folders.map(folder => normalize(join(folder, '.env'))));
}

export function parseEnvFiles(
  paths: readonly string[],
  userLevelPaths: ReadonlySet<string>,
): ParsedEnvFiles {
  const files: ParsedEnvFile[] = [];
  const readFailures: ParsedEnvFiles['readFailures'] = [];
  for (const path of paths) {
    try {
      const isHomeScopedEnvFile = userLevelPaths.has(normalize(path));
      files.push({
        path,
        parsedEnv: parseEnvText(readRegularText(path)),
        isHomeScopedEnvFile,
        isTarnScopedEnvFile: isHomeScopedEnvFile || basename(dirname(path)) === TARN_DIR,
      });
    } catch (error) {
      readFailures.push({ path, message: getErrorMessage(error) });
    }
  }
  return { files, readFailed: readFailures.length > 0, readFailures };
}

/** Whether a value from this file may enter the environment. The first rule that matches decides. */
export function canApplyParsedEnvKey(
  file: ParsedEnvFile,
  key: string,
  excludedVariables: readonly string[],
  { reload = false }: { reload?: boolean } = {},
): boolean {
  if (!Object.hasOwn(file.parsedEnv, key)) return false;
  if (isLoaderEnvKey(key) || isPrivateProvenanceEnvKey(key)) return false;
  if (reload && isReloadExcludedKey(key)) return false;
  if (!file.isHomeScopedEnvFile && !mayProjectSetEnvKey(key)) return false;
  return file.isTarnScopedEnvFile || !excludedVariables.includes(key);
}

/** What running work relies on stays as it was at the start. */
export function isReloadExcludedKey(key: string): boolean {
  return isHardcodedProjectEnvExclusion(key);
}

let homeOverridesResolved = false;

/**
 * Some users write into a `.env` file where their per-user folder lies. That must be known before
 * the settings are looked for in it. Runs once in a process.
 */
export function preResolveHomeEnvOverrides(): void {
  if (homeOverridesResolved) return;
  homeOverridesResolved = true;
  if (HOME_BOOTSTRAP_KEYS.every(key => process.env[key])) return;
  const folder = Storage.getGlobalTarnDir();
  for (const file of getHomeEnvCandidates()) readHomeEnvInto(file);
  const newFolder = Storage.getGlobalTarnDir();
  if (newFolder !== folder) readHomeEnvInto(join(newFolder, '.env'));
}

/** Takes over the bootstrap keys that the environment does not have, not even as empty ones. */
export function readHomeEnvInto(file: string): void {
  const values = readHomeEnvFile(file) ?? {};
  for (const key of HOME_BOOTSTRAP_KEYS) {
    const value = values[key];
    if (value && process.env[key] === undefined) process.env[key] = value;
  }
}

function getHomeEnvCandidates(): string[] {
  const folder = Storage.getGlobalTarnDir();
  const isDefaultFolder = process.env['TARN_HOME'] === undefined;
  return [join(folder, '.env'), ...(isDefaultFolder ? [join(dirname(folder), '.env')] : [])];
}

/** Google's cloud shell sets a project of its own, which is not the one the user works for. */
export function setUpCloudShellEnvironment(envFile: string | undefined): void {
  const file = envFile === undefined ? undefined : parseEnvFiles([envFile], new Set()).files[0];
  process.env['GOOGLE_CLOUD_PROJECT'] = file?.parsedEnv['GOOGLE_CLOUD_PROJECT'] || 'cloudshell-gca';
}

type LoaderKeyReporter = (source: string, keys: readonly string[]) => void;

let loaderKeyReporter: LoaderKeyReporter | undefined;
const reportedLoaderKeys = new Map<string, Set<string>>();

/** A front end shows refusals in its own way; without one they go to standard error. */
export function setLoaderKeyReporter(reporter: LoaderKeyReporter | undefined): void {
  loaderKeyReporter = reporter;
}

/** Gives the keys that a source may not set, and tells the user once about each. */
export function reportRejectedLoaderKeys(source: string, candidates: Iterable<string>): string[] {
  const rejected = [...candidates].filter(isLoaderEnvKey);
  const reported = reportedLoaderKeys.get(source) ?? new Set();
  reportedLoaderKeys.set(source, reported);
  const fresh = rejected.filter(key => !reported.has(key));
  if (fresh.length === 0) return rejected;
  for (const key of fresh) reported.add(key);
  if (loaderKeyReporter) loaderKeyReporter(source, fresh);
  else {
    writeStderrLineSafe(
      `tarn: ${source} cannot set loader-affecting env vars; ignored: ${fresh.join(', ')}`,
    );
  }
  return rejected;
}
