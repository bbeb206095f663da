import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { keepFromChildren } from '@tarn-code/core/runtime/envKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { resolveEnvVarsInString } from '../settings/envReferences.ts';
import { getDefaultValue, type Settings } from '../settingsSchema/settingsSchema.ts';
import { isWorkspaceTrusted } from '../trust/trustedFolders.ts';
import {
  canApplyParsedEnvKey,
  dotEnvSourcedKeys,
  getUserLevelEnvPaths,
  isReloadExcludedKey,
  type ParsedEnvFile,
  parseEnvFiles,
  reportRejectedLoaderKeys,
  settingsEnvSourcedKeys,
  setUpCloudShellEnvironment,
} from './environment.ts';

const logger = createDebugLogger('ENVIRONMENT');

/**
 * Fills the process environment. The first value wins: what is there already, the project's files,
 * the user's files, the `env` block of the settings.
 */
export function loadEnvironment(merged: Settings, folder: string, isTrusted: boolean): void {
  applyEnvironment(merged, folder, isTrusted, false);
}

/** Takes back what files gave before, so that a deleted line disappears, and reads them again. */
export function reloadEnvironment(
  merged: Settings,
  folder: string,
  isTrusted: boolean = mayRunProjectCode(isWorkspaceTrusted(merged, undefined, folder).isTrusted),
): void {
  takeBackEnvironment(key => !isReloadExcludedKey(key));
  applyEnvironment(merged, folder, isTrusted, true);
}

/** For a caller that loads the settings again: values of the first time would win over the files. */
export function takeBackEnvironment(isWanted: (key: string) => boolean = () => true): void {
  const { applied, ofProject } = getSources();
  for (const [key, value] of applied) {
    if (!isWanted(key)) continue;
    // A value that other code has changed since then belongs to that code.
    if (process.env[key] === value) delete process.env[key];
    dotEnvSourcedKeys.delete(key);
    settingsEnvSourcedKeys.delete(key);
    applied.delete(key);
    ofProject.delete(key);
  }
}

/** The variables that have their value from the project. */
export function getProjectEnvironment(): ReadonlyMap<string, string> {
  return getSources().ofProject;
}

/** What came from files, as it was written into the environment. */
export function getAppliedEnvironment(): ReadonlyMap<string, string> {
  return getSources().applied;
}

interface EnvironmentSources {
  applied: Map<string, string>;
  ofProject: Map<string, string>;
}

/** Sessions of one process may have different ones. */
const sourcesOf = new WeakMap<object, EnvironmentSources>();

function getSources(): EnvironmentSources {
  const sources = sourcesOf.get(process.env) ?? { applied: new Map(), ofProject: new Map() };
  sourcesOf.set(process.env, sources);
  return sources;
}

/**
 * The first two say which files an administrator trusts. The last says where the user's files lie: by
 * now some have been read, and the others would be looked for in another folder.
 */
const NEVER_FROM_FILES: ReadonlySet<string> = new Set([
  'TARN_SYSTEM_SETTINGS_PATH',
  'TARN_SYSTEM_DEFAULTS_PATH',
  'TARN_HOME',
]);

function applyEnvironment(
  merged: Settings,
  folder: string,
  isTrusted: boolean,
  reload: boolean,
): void {
  const projectFiles = isTrusted ? findProjectEnvFiles(folder, merged) : [];
  if (process.env['CLOUD_SHELL'] === 'true') setUpCloudShellEnvironment(projectFiles[0]);

  const files = readEnvFiles(projectFiles);
  const excluded = merged.advanced?.excludedEnvVars ?? getDefaultValue('advanced.excludedEnvVars');
  for (const file of files) {
    applyEnvFile(file, excluded, reload, dotEnvSourcedKeys);
  }
  const ofSettings = settingsAsEnvFile(merged);
  applyEnvFile(ofSettings, excluded, reload, settingsEnvSourcedKeys);
  for (const name of findProviderKeys(merged)) {
    const value = ofSettings.parsedEnv[name];
    if (value && process.env[name] === value && settingsEnvSourcedKeys.has(name)) {
      keepFromChildren(name, value);
    }
  }
}

/** What a trusted project finds, as a map of its own: a daemon serves several, and none may learn of another. */
export function readWorkspaceEnvironment(
  base: NodeJS.ProcessEnv,
  merged: Settings,
  folder: string,
): NodeJS.ProcessEnv {
  const env = { ...base };
  const excluded = merged.advanced?.excludedEnvVars ?? getDefaultValue('advanced.excludedEnvVars');
  for (const file of readEnvFiles(findProjectEnvFiles(folder, merged))) {
    for (const [key, value] of Object.entries(file.parsedEnv)) {
      if (env[key] === undefined && canApplyParsedEnvKey(file, key, excluded)) env[key] = value;
    }
  }
  return env;
}

/** Those of the project, then the user's. */
function readEnvFiles(projectFiles: readonly string[]): ParsedEnvFile[] {
  const userFiles = [join(Storage.getGlobalTarnDir(), '.env'), join(homedir(), '.env')];
  const paths = [...new Set([...projectFiles, ...userFiles])].filter(path => existsSync(path));
  const { files, readFailures } = parseEnvFiles(paths, getUserLevelEnvPaths());
  for (const { path, message } of readFailures) logger.warn(`Cannot read ${path}: ${message}`);
  return files;
}

/** The variables with the keys of models, such as `/auth` writes them into the settings. */
function findProviderKeys({ env, modelProviders = {} }: Settings): string[] {
  const ofModels = Object.values(modelProviders)
    .flat()
    .map(model => readText(model, 'envKey'));
  return Object.keys(isRecord(env) ? env : {}).filter(
    name => ofModels.includes(name) || PROVIDER_KEY.test(name),
  );
}

const PROVIDER_KEY = /^(?:TARN_CUSTOM_API_KEY_.*|(?:OPENAI|ANTHROPIC|VURURI|GOOGLE)_API_KEY)$/;

function applyEnvFile(
  file: ParsedEnvFile,
  excluded: readonly string[],
  reload: boolean,
  sourcedKeys: Set<string>,
): void {
  reportRejectedLoaderKeys(file.path, Object.keys(file.parsedEnv));
  const { applied, ofProject } = getSources();
  for (const [key, value] of Object.entries(file.parsedEnv)) {
    if (process.env[key] !== undefined || NEVER_FROM_FILES.has(key.toUpperCase())) continue;
    if (!canApplyParsedEnvKey(file, key, excluded, { reload })) continue;
    process.env[key] = value;
    applied.set(key, value);
    sourcedKeys.add(key);
    if (!file.isHomeScopedEnvFile) ofProject.set(key, value);
  }
}

/** No workspace can set this block, so it counts like a file of the user's own. */
function settingsAsEnvFile(merged: Settings): ParsedEnvFile {
  const block = isRecord(merged.env) ? Object.entries(merged.env) : [];
  const values = block
    .filter(([, value]) => ['string', 'number', 'boolean'].includes(typeof value))
    .map(([key, value]) => [key, resolveEnvVarsInString(String(value))]);
  return {
    path: 'settings.json',
    parsedEnv: Object.fromEntries(values),
    isHomeScopedEnvFile: true,
    isTarnScopedEnvFile: true,
  };
}

/**
 * The nearest `.tarn/.env` and the nearest `.env`, up to the root of the repository. The user may trust the
 * folder, and not what lies around it.
 */
export function findProjectEnvFiles(folder: string, merged: Settings): string[] {
  const [own = folder, ...parents] = foldersUpToRepositoryRoot(resolve(folder));
  const isTrusted = (parent: string) =>
    parent === own || mayRunProjectCode(isWorkspaceTrusted(merged, undefined, parent).isTrusted);
  return ['.tarn/.env', '.env'].flatMap(name => {
    const holder = [own, ...parents].find(it => existsSync(join(it, name)));
    return holder !== undefined && isTrusted(holder) ? [join(holder, name)] : [];
  });
}

/** Where the repository begins that the folder lies in, else the folder itself. */
export function findProjectRoot(folder: string): string {
  return foldersUpToRepositoryRoot(resolve(folder)).at(-1) ?? folder;
}

/** Only the folder itself when it lies in no repository. */
export function foldersUpToRepositoryRoot(folder: string): string[] {
  const folders: string[] = [];
  for (let current = folder; ; current = dirname(current)) {
    folders.push(current);
    if (existsSync(join(current, '.git'))) return folders;
    if (dirname(current) === current) return [folder];
  }
}
