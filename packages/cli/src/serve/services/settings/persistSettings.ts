import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { FileLockError, withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type {
  CommitCheck,
  EntryWrite,
  LoadedSettings,
  SettingScope,
  SettingsWrite,
} from '../../../config/settings/settings.ts';
import { loadSettings } from '../../../config/settings/settingsLoader.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';

export type SettingsWorkspace = Pick<WorkspaceRuntime, 'workspaceCwd' | 'trusted'>;

/**
 * All that the daemon writes into settings files passes here. Another process may have the lock of a file for
 * seconds, and meanwhile the daemon answers everybody else.
 */
export async function persistSettings(
  workspace: SettingsWorkspace,
  writes: readonly SettingsWrite[],
  assertOpen: CommitCheck = () => {},
): Promise<LoadedSettings> {
  assertOpen();
  const scopes = [...new Set(writes.map(({ scope }) => scope))];
  return withLockedSettings(workspace, scopes, settings => {
    const committed: SettingsWrite[] = [];
    const noteCommitted = (scope: SettingScope) =>
      committed.push(...writes.filter(write => write.scope === scope));
    try {
      settings.setValues(writes, noteCommitted, assertOpen, { isLocked: true });
      return settings;
    } catch (error) {
      const failed = writes.find(write => !committed.includes(write));
      throw new WorkspaceSettingsPartialPersistError(workspace, writes, committed, failed, error);
    }
  });
}

/** One entry of a map or a list, as it stands in the file by then. */
export function persistEntry(
  workspace: SettingsWorkspace,
  write: EntryWrite,
  assertOpen: (settings: LoadedSettings) => void = () => {},
): Promise<LoadedSettings> {
  return withLockedSettings(workspace, [write.scope], settings => {
    settings.changeEntry(write, () => assertOpen(settings), { isLocked: true });
    return settings;
  });
}

/** As the files are now. Variables of the daemon are no business of a project. */
export function openWorkspaceSettings({
  workspaceCwd,
  trusted,
}: SettingsWorkspace): LoadedSettings {
  try {
    return loadSettings(workspaceCwd, {
      skipLoadEnvironment: true,
      skipWorkspaceSettings: !trusted,
      workspaceTrusted: trusted,
    });
  } catch (error) {
    // In a terminal it ends the start. It names the file and the line.
    if (!(error instanceof FatalConfigError)) throw error;
    throw new ServeError(error.message, { status: 409, code: 'settings_unreadable' });
  }
}

async function withLockedSettings<Result>(
  workspace: SettingsWorkspace,
  scopes: readonly SettingScope[],
  change: (settings: LoadedSettings) => Result,
): Promise<Result> {
  const settings = openWorkspaceSettings(workspace);
  // All take several locks in the same order, or two would wait for each other.
  const paths = scopes.map(scope => settings.forScope(scope).path).sort();
  const run = async ([path, ...others]: readonly string[]): Promise<Result> => {
    if (path === undefined) {
      for (const scope of scopes) {
        if (settings.reloadScopeFromDisk(scope)) continue;
        throw new SettingsFileError(settings.forScope(scope).path, 'settings_unreadable');
      }
      return change(settings);
    }
    await mkdir(dirname(path), { recursive: true });
    return withFileLock(path, () => run(others)).catch(error => {
      throw error instanceof FileLockError ? new SettingsFileError(path, 'settings_busy') : error;
    });
  };
  return run(paths);
}

const FILE_PROBLEMS = {
  settings_unreadable: { status: 409, text: "can't be read. Mend it first: nothing was written" },
  settings_busy: { status: 503, text: 'is being written by another program. Try again' },
} as const;

class SettingsFileError extends ServeError {
  override readonly name = 'SettingsFileError';

  constructor(path: string, code: keyof typeof FILE_PROBLEMS) {
    const { status, text } = FILE_PROBLEMS[code];
    super(`${path} ${text}.`, { status, code, fields: { path } });
  }
}

/** Says which writes have reached their files. */
export class WorkspaceSettingsPartialPersistError extends Error {
  override readonly name = 'WorkspaceSettingsPartialPersistError';
  readonly committedWrites: readonly SettingsWrite[];

  constructor(
    { workspaceCwd }: SettingsWorkspace,
    writes: readonly SettingsWrite[],
    committed: readonly SettingsWrite[],
    failed: SettingsWrite | undefined,
    cause: unknown,
  ) {
    const count = `${committed.length}/${writes.length}`;
    const place = `failedKey=${failed?.key ?? '<unknown>'}, failedScope=${failed?.scope ?? '<unknown>'}`;
    super(
      `persistSettings partial failure (workspace=${workspaceCwd}, committed=${count}, ${place}): ${getErrorMessage(cause)}`,
      { cause },
    );
    this.committedWrites = committed;
    writeStderrLineSafe(`tarn serve: ${this.message}`);
  }
}
