import { copyFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { loadEnvironment } from '../environment/environmentFiles.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import {
  getTrustedFoldersPath,
  isWorkspaceTrusted,
  rereadTrustedFolders,
} from '../trust/trustedFolders.ts';
import { resolveSettings } from './resolvedSettings.ts';
import { LoadedSettings, SettingScope, type SettingsFile } from './settings.ts';
import { mergeSettings } from './settingsMerge.ts';
import {
  getSystemDefaultsPath,
  getSystemSettingsPath,
  getUserSettingsPath,
  getWorkspaceSettingsPath,
  hasWorkspaceSettings,
} from './settingsPaths.ts';
import { type BrokenSettings, readSettingsFile } from './settingsReader.ts';
import {
  detectTarnHomeRedirectWithoutMigration,
  getDroppedWorkspaceValueWarnings,
  getModelProvidersOverrideWarnings,
  getMovedHomeWarnings,
  getSettingsFileKeyWarnings,
  getWrongKindWarnings,
} from './settingsWarnings.ts';
import { backupPathOf, restoreSettingsFromBackup } from './settingsWriter.ts';

export interface LoadSettingsOptions {
  /** Leave the process environment as it is. */
  skipLoadEnvironment?: boolean;
  /** For values on which a workspace must have no influence. */
  skipWorkspaceSettings?: boolean;
  /** The caller's own verdict instead of a look at the trusted folders. */
  workspaceTrusted?: boolean;
  /** Take over what the process that started this one has found: see `getCorruptionHandOver`. */
  consumeCorruptionEnvVars?: boolean;
}

export function loadSettings(
  workspaceDir: string = process.cwd(),
  options: LoadSettingsOptions | true = {},
): LoadedSettings {
  return load(
    resolve(workspaceDir),
    options === true ? { consumeCorruptionEnvVars: true } : options,
  );
}

/** A scope's file at start-up. */
interface LoadedFile {
  path: string;
  settings: Settings;
  rawJson?: string;
  wasMigrated: boolean;
  warnings: string[];
  corruptedPath?: string;
  wasRecovered?: boolean;
}

function load(workspaceDir: string, options: LoadSettingsOptions): LoadedSettings {
  const systemDefaults = loadFile(getSystemDefaultsPath());
  const user = loadFile(getUserSettingsPath());
  const system = loadFile(getSystemSettingsPath());
  const mergeWith = (workspace: Settings, isTrusted: boolean) =>
    mergeSettings(system.settings, systemDefaults.settings, user.settings, workspace, isTrusted);

  rereadTrustedFolders();
  // The workspace has no say in whether it is trusted.
  const verdict =
    options.workspaceTrusted ??
    isWorkspaceTrusted(mergeWith({}, false), undefined, workspaceDir).isTrusted;
  const isTrusted = mayRunProjectCode(verdict);

  // Else they would count as soon as their file changes.
  const workspaceSettingsActive =
    !options.skipWorkspaceSettings && hasWorkspaceSettings(workspaceDir);
  const workspacePath = getWorkspaceSettingsPath(workspaceDir);
  const workspace = workspaceSettingsActive
    ? loadWorkspaceFile(workspacePath)
    : emptyFile(workspacePath);

  // Before references are replaced, since they may name what these files set.
  if (!options.skipLoadEnvironment) {
    loadEnvironment(mergeWith(workspace.settings, isTrusted), workspaceDir, isTrusted);
  }

  const files: Record<SettingScope, LoadedFile> = {
    SystemDefaults: systemDefaults,
    User: user,
    Workspace: workspace,
    System: system,
  };
  const { corruptedPath, wasRecovered } = takeCorruption(
    Object.values(files).find(file => file.wasRecovered) ??
      Object.values(files).find(file => file.corruptedPath !== undefined),
    options.consumeCorruptionEnvVars,
  );
  const loaded = new LoadedSettings(
    toSettingsFile(system),
    toSettingsFile(systemDefaults),
    toSettingsFile(user),
    toSettingsFile(workspace),
    isTrusted,
    new Set(Object.values(SettingScope).filter(scope => files[scope].wasMigrated)),
    [],
    corruptedPath,
    wasRecovered,
    workspaceSettingsActive,
  );
  loaded.migrationWarnings.push(...collectWarnings(loaded, files, verdict));
  return loaded;
}

function collectWarnings(
  loaded: LoadedSettings,
  { SystemDefaults, User, Workspace, System }: Record<SettingScope, LoadedFile>,
  verdict: boolean | undefined,
): string[] {
  const redirect = detectTarnHomeRedirectWithoutMigration(User.path);
  const warnings = [
    ...(loaded.wasRecovered ? [recoveryWarning(loaded)] : []),
    ...SystemDefaults.warnings,
    ...User.warnings,
    ...(loaded.isTrusted ? Workspace.warnings : []),
    ...System.warnings,
    ...getModelProvidersOverrideWarnings(loaded),
    ...getDroppedWorkspaceValueWarnings(loaded),
    ...(redirect === undefined ? [] : [redirect]),
    ...(verdict === undefined ? undecidedTrustWarnings(Workspace) : []),
  ];
  // Names of folders and servers may come from a repository.
  return warnings.map(sanitizeTerminalText);
}

/**
 * A file that ends too early was cut off by a crash and is restored. Any other error is a typo,
 * which only its author can mend: going on without the file would drop every deny rule in it.
 */
function loadFile(path: string): LoadedFile {
  const read = readSettingsFile(path);
  if (read.kind === 'read') return describeFile(path, read);

  const hasUsableBackup = () => {
    const backup = readSettingsFile(backupPathOf(path));
    return backup.kind === 'read' && backup.rawJson !== undefined;
  };
  if (!read.isCutOff || !hasUsableBackup()) throw unreadableFileError(path, read);

  const corruptedPath = `${path}.corrupt-${new Date().toISOString().replaceAll(':', '-')}`;
  copyFileSync(path, corruptedPath);
  restoreSettingsFromBackup(path);
  const restored = readSettingsFile(path);
  if (restored.kind !== 'read') throw unreadableFileError(path, restored);
  return { ...describeFile(path, restored), corruptedPath, wasRecovered: true };
}

/** The typo of a colleague must not stop the user, and an empty file loosens nothing here. */
function loadWorkspaceFile(path: string): LoadedFile {
  const read = readSettingsFile(path);
  if (read.kind === 'read') return describeFile(path, read);
  return {
    ...emptyFile(path),
    ...(read.rawJson !== undefined && { rawJson: read.rawJson }),
    corruptedPath: path,
    warnings: [`Warning: ${path} will be ignored, because it can't be read: ${read.message}`],
  };
}

function describeFile(
  path: string,
  read: { settings: Settings; rawJson?: string; wasMigrated: boolean },
): LoadedFile {
  return {
    path,
    settings: read.settings,
    ...(read.rawJson !== undefined && { rawJson: read.rawJson }),
    wasMigrated: read.wasMigrated,
    warnings: [
      ...(read.wasMigrated ? [] : getSettingsFileKeyWarnings(read.settings, path)),
      ...getWrongKindWarnings(read.settings, path),
      ...getMovedHomeWarnings(read.settings, path),
    ],
  };
}

function emptyFile(path: string): LoadedFile {
  return { path, settings: {}, wasMigrated: false, warnings: [] };
}

/** References are replaced in a copy: written back, secrets would stand in the file in clear. */
function toSettingsFile({ path, settings, rawJson }: LoadedFile): SettingsFile {
  return {
    path,
    settings: resolveSettings(settings),
    originalSettings: settings,
    ...(rawJson !== undefined && { rawJson }),
  };
}

export function recoveryWarning({ corruptedPath }: LoadedSettings): string {
  return `Warning: A damaged settings file has been restored from its backup. The damaged one is kept as ${corruptedPath}.`;
}

function undecidedTrustWarnings({ path, rawJson }: LoadedFile): string[] {
  if (rawJson === undefined) return [];
  return [
    `Warning: ${path} will be ignored until this folder is trusted. Trusted folders are listed in ${getTrustedFoldersPath()}.`,
  ];
}

type Corruption = Pick<LoadedSettings, 'corruptedPath' | 'wasRecovered'>;

/** What was found now, else what the process that started this one has found. */
function takeCorruption(found: LoadedFile | undefined, consume: boolean | undefined): Corruption {
  if (found) {
    return { corruptedPath: found.corruptedPath, wasRecovered: found.wasRecovered === true };
  }
  if (!consume) return { corruptedPath: undefined, wasRecovered: false };
  const corruptedPath = process.env[CORRUPTED_PATH_VARIABLE] || undefined;
  const wasRecovered = process.env[WAS_RECOVERED_VARIABLE] === 'true';
  delete process.env[CORRUPTED_PATH_VARIABLE];
  delete process.env[WAS_RECOVERED_VARIABLE];
  return { corruptedPath, wasRecovered };
}

/**
 * For the code that loads the settings again, also in another process: only the repaired file is
 * left.
 */
export function getCorruptionHandOver({
  corruptedPath,
  wasRecovered,
}: Corruption): Record<string, string> {
  return corruptedPath === undefined
    ? {}
    : {
        [CORRUPTED_PATH_VARIABLE]: corruptedPath,
        [WAS_RECOVERED_VARIABLE]: String(wasRecovered),
      };
}
const CORRUPTED_PATH_VARIABLE = 'TARN_CODE_SETTINGS_CORRUPTED_PATH';
const WAS_RECOVERED_VARIABLE = 'TARN_CODE_SETTINGS_WAS_RECOVERED';

function unreadableFileError(path: string, { message }: BrokenSettings): FatalConfigError {
  return new FatalConfigError(
    `Error in ${path}: ${message}\nPlease fix the configuration file and try again.`,
  );
}
