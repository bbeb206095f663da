import { existsSync, mkdirSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { ideContextStore } from '@tarn-code/core/ide/ideContextStore';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readChangeableText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { type ParseError, parse, printParseErrorCode } from 'jsonc-parser';
import { updateJsoncContent } from '../../utils/jsoncEditor.ts';
import { getDefaultValue, type Settings } from '../settingsSchema/settingsSchema.ts';
import { arePathsEquivalent } from './pathComparison.ts';
import {
  getExplicitTrustLevel,
  isTrustLevel,
  type TrustConfig,
  TrustLevel,
  toTrustDecision,
} from './trustRules.ts';

export function getTrustedFoldersPath(): string {
  return join(Storage.getGlobalTarnDir(), 'trusted-folders.json');
}

export function isFolderTrustEnabled(settings: Settings): boolean {
  return settings.security?.folderTrust?.enabled ?? getDefaultValue('security.folderTrust.enabled');
}

export interface TrustedFoldersError {
  message: string;
  path: string;
}

/** The user's rules: which folders are trusted, and which are not. */
export class LoadedTrustedFolders {
  readonly user: { readonly path: string; config: TrustConfig };
  readonly errors: readonly TrustedFoldersError[];
  /** Each answer means a look at every rule's folder, and tools and key presses ask for it. */
  private known: { config: TrustConfig; levels: Map<string, TrustLevel | null> } | undefined;

  constructor(
    user: { readonly path: string; config: TrustConfig },
    errors: readonly TrustedFoldersError[],
  ) {
    this.user = user;
    this.errors = errors;
  }

  get rules(): Array<{ path: string; trustLevel: TrustLevel }> {
    return Object.entries(this.user.config).map(([path, trustLevel]) => ({ path, trustLevel }));
  }

  /** Undefined: nothing was decided. Means something only while folder trust is on. */
  isPathTrusted(path: string): boolean | undefined {
    return toTrustDecision(this.getExplicitTrustLevel(path));
  }

  /** The level of the rule that governs the path, or null. */
  getExplicitTrustLevel(path: string): TrustLevel | null {
    const { config } = this.user;
    if (this.known?.config !== config) this.known = { config, levels: new Map() };
    const { levels } = this.known;
    const folder = resolve(path);
    const known = levels.get(folder);
    if (known !== undefined) return known;
    const level = getExplicitTrustLevel(config, folder);
    levels.set(folder, level);
    return level;
  }

  /** Adds to what is on disk now, where other sessions may have written since. */
  setValue(folder: string, trustLevel: TrustLevel): void {
    const { path } = this.user;
    mkdirSync(dirname(path), { recursive: true });
    this.user.config = withFileLockSync(path, () => {
      const text = existsSync(path) ? readChangeableText(path) : '{}\n';
      let updated: string;
      try {
        updated = updateJsoncContent(text, { [folder]: trustLevel });
      } catch (error) {
        // Written anew, the file would lose every denial in it.
        throw brokenFileError([{ path, message: getErrorMessage(error) }]);
      }
      atomicWriteFileSync(path, updated, { mode: 0o600, forceMode: true, flush: true });
      return parseTrustConfig(updated);
    });
  }

  /** For this process alone, when the rule can't be saved. */
  setValueInMemory(folder: string, trustLevel: TrustLevel): void {
    unsavedRules[folder] = trustLevel;
    this.user.config = { ...this.user.config, [folder]: trustLevel };
  }
}

/**
 * Other windows write the file, too. To be called when a session begins or enters a folder: a process that
 * serves editors lives for days.
 */
export function rereadTrustedFolders(): void {
  if (!loaded || takeFileMark(loaded.user.path) === loadedMark) return;
  loaded = undefined;
}

function takeFileMark(path: string): string {
  try {
    const { ino, size, mtimeNs } = statSync(path, { bigint: true });
    return [ino, size, mtimeNs].join(' ');
  } catch {
    // Why it can't be read is told when it is.
    return '';
  }
}

/** Reads the file once, and again only when it has changed by the next `rereadTrustedFolders`. */
export function loadTrustedFolders(): LoadedTrustedFolders {
  const path = getTrustedFoldersPath();
  if (loaded?.user.path === path) return loaded;
  const mark = takeFileMark(path);
  let config: TrustConfig = {};
  const errors: TrustedFoldersError[] = [];
  try {
    const text = readTextIfPresent(path);
    if (text !== undefined) config = parseTrustConfig(text);
  } catch (error) {
    errors.push({ message: getErrorMessage(error), path });
  }
  loaded = new LoadedTrustedFolders({ path, config: { ...unsavedRules, ...config } }, errors);
  loadedMark = mark;
  return loaded;
}
let loaded: LoadedTrustedFolders | undefined;
let loadedMark = '';
const unsavedRules: Record<string, TrustLevel> = {};

/** `trustConfig` stands in for the file's rules. */
export function loadTrustedFoldersWithOverrides(trustConfig?: TrustConfig): LoadedTrustedFolders {
  const folders = loadTrustedFolders();
  if (folders.errors.length > 0) throw brokenFileError(folders.errors);
  return trustConfig
    ? new LoadedTrustedFolders({ path: folders.user.path, config: trustConfig }, folders.errors)
    : folders;
}

export interface WorkspaceTrustStatus {
  v: 1;
  workspaceCwd: string;
  folderTrustEnabled: boolean;
  effective: {
    state: 'trusted' | 'untrusted' | 'unknown';
    source: 'disabled' | 'ide' | 'file' | 'none';
  };
  explicitTrustLevel: TrustLevel | null;
  requiresDaemonRestartForChanges: true;
}

export function getWorkspaceTrustStatus(
  settings: Settings,
  workspaceCwd: string,
  trustConfig?: TrustConfig,
): WorkspaceTrustStatus {
  const status = (
    effective: WorkspaceTrustStatus['effective'],
    explicitTrustLevel: TrustLevel | null = null,
  ): WorkspaceTrustStatus => ({
    v: 1,
    workspaceCwd,
    folderTrustEnabled: effective.source !== 'disabled',
    effective,
    explicitTrustLevel,
    requiresDaemonRestartForChanges: true,
  });

  if (!isFolderTrustEnabled(settings)) return status({ state: 'trusted', source: 'disabled' });

  const ideVerdict = ideContextStore.get()?.workspaceState?.isTrusted;
  if (ideVerdict !== undefined && arePathsEquivalent(workspaceCwd, process.cwd())) {
    return status({ state: ideVerdict ? 'trusted' : 'untrusted', source: 'ide' });
  }

  const folders = loadTrustedFoldersWithOverrides(trustConfig);
  const isTrusted = folders.isPathTrusted(workspaceCwd);
  if (isTrusted === undefined) return status({ state: 'unknown', source: 'none' });
  return status(
    { state: isTrusted ? 'trusted' : 'untrusted', source: 'file' },
    folders.getExplicitTrustLevel(workspaceCwd),
  );
}

export interface TrustResult {
  /** Absent when nothing was decided. */
  isTrusted?: boolean;
  source?: 'ide' | 'file';
}

export function trustStatusToResult({ effective }: WorkspaceTrustStatus): TrustResult {
  const { state, source } = effective;
  return {
    ...(state !== 'unknown' && { isTrusted: state === 'trusted' }),
    ...((source === 'ide' || source === 'file') && { source }),
  };
}

/** Asks about the current folder when no other is given. */
export function isWorkspaceTrusted(
  settings: Settings,
  trustConfig?: TrustConfig,
  workspacePath: string = process.cwd(),
): TrustResult {
  return trustStatusToResult(getWorkspaceTrustStatus(settings, workspacePath, trustConfig));
}

function parseTrustConfig(text: string): TrustConfig {
  const errors: ParseError[] = [];
  const content: unknown = parse(text.replace(/^\uFEFF/, ''), errors, { allowTrailingComma: true });
  const [error] = errors;
  if (error) throw new Error(`${printParseErrorCode(error.error)} at offset ${error.offset}`);
  if (!isRecord(content)) {
    throw new Error('Trusted folders file is not a valid JSON object.');
  }
  return Object.fromEntries(
    // A misspelt level is more likely a lost denial than a lost yes.
    Object.entries(content).map(([folder, level]) => [
      folder,
      isTrustLevel(level) ? level : TrustLevel.DO_NOT_TRUST,
    ]),
  );
}

function brokenFileError(errors: readonly TrustedFoldersError[]): FatalConfigError {
  const lines = errors.map(({ path, message }) => `Error in ${path}: ${message}`);
  return new FatalConfigError(
    [...lines, 'Please fix the configuration file and try again.'].join('\n'),
  );
}
