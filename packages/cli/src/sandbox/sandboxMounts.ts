/** What the program in the container sees of the machine. */
import { existsSync, lstatSync, mkdirSync } from 'node:fs';
import { basename, dirname, join, posix, resolve } from 'node:path';
import { getHomeDir, resolvePath } from '@tarn-code/core/config/storage/homeFolder';
import { isPathWithinDirectory } from '@tarn-code/core/config/storage/pathContainment';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { FILE_HISTORY_DIR } from '@tarn-code/core/sessions/fileHistory/backups';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { getSystemDefaultsPath, getSystemSettingsPath } from '../config/settings/settingsPaths.ts';

export type SandboxMount =
  | { kind: 'bind'; from: string; to: string; isReadOnly: boolean }
  /** An empty folder that hides what lies there, and is gone with the container. */
  | { kind: 'empty'; to: string };

export interface MountSpec {
  from: string;
  to: string;
  opts: string;
}

/** Reads `from:to:options`, of which only the first is needed. */
export function parseSandboxMountSpec(
  mount: string,
  platform: NodeJS.Platform = process.platform,
): MountSpec {
  const text = mount.trim();
  const hasDrive = platform === 'win32' && /^[a-z]:[\\/]/i.test(text);
  const colon = text.indexOf(':', hasDrive ? 2 : 0);
  const from = colon < 0 ? text : text.slice(0, colon);
  const [to, opts] = colon < 0 ? [] : text.slice(colon + 1).split(':');
  return { from, to: to || from, opts: opts || 'ro' };
}

export function isContainerPathWithinWorkdir(workdir: string, path: string): boolean {
  const [folder, candidate] = [workdir, path].map(normalize);
  if (folder === '/') return candidate?.startsWith('/') ?? false;
  return candidate === folder || Boolean(candidate?.startsWith(`${folder}/`));
}

function normalize(path: string): string {
  const plain = posix.normalize(path.replaceAll('\\', '/')).replace(/\/+$/, '');
  return plain.toLowerCase() || '/';
}

/** Later mounts lie on top of earlier ones. */
export function collectSandboxMounts(project: string, programFolder: string): SandboxMount[] {
  assertIsProject(project);
  return [
    readOnly(programFolder),
    ...[getSystemSettingsPath(), getSystemDefaultsPath()].filter(existsSync).map(readOnly),
    ...collectUserMounts(project),
    ...collectProjectMounts(project),
  ];
}

/** With these as the project, everything would be open. */
function assertIsProject(project: string): void {
  const own = [getHomeDir(), Storage.getGlobalTarnDir()];
  if (!own.some(folder => isPathWithinDirectory(folder, project))) return;
  throw new FatalConfigError(
    `A sandbox can't protect ${project}, which holds your own files and settings. Start tarn in the folder of a project.`,
  );
}

/**
 * Settings, hooks and skills run outside of the container later, so they can't be changed from within.
 * Of the sessions only those of this project are there.
 */
function collectUserMounts(project: string): SandboxMount[] {
  const home = Storage.getGlobalTarnDir();
  const storage = new Storage(project);
  const ownFolders = [storage.getProjectDir(), storage.getProjectTempDir()];
  const base = Storage.getRuntimeBaseDir();
  const sharedFolders = [
    Storage.getGlobalDebugDir(),
    join(base, 'session-locks'),
    join(base, 'todos'),
    join(home, FILE_HISTORY_DIR),
    join(home, 'usage'),
  ];
  // The container tool would make them as another user.
  for (const folder of [...ownFolders, ...sharedFolders]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }
  return [
    readOnly(home),
    ...ownFolders.map((folder): SandboxMount => ({ kind: 'empty', to: dirname(folder) })),
    ...[...ownFolders, ...sharedFolders].map(writable),
  ];
}

/** The agent works on the project, but what it writes into these places runs outside later. */
function collectProjectMounts(project: string): SandboxMount[] {
  const settings = join(project, '.tarn');
  mkdirSync(settings, { recursive: true });
  return [writable(project), guarded(settings), ...collectGitMounts(join(project, '.git'))];
}

function collectGitMounts(dotGit: string): SandboxMount[] {
  const status = lstatSync(dotGit, { throwIfNoEntry: false });
  if (!status) return [];
  const folder = status.isFile() ? findRepositoryOfWorktree(dotGit) : dotGit;
  if (folder === undefined) return [];
  assertIsNoLink(folder);
  mkdirSync(join(folder, 'hooks'), { recursive: true });
  return [
    // A mount of its own can't be moved away, and another folder put in its place.
    writable(folder),
    ...['hooks', 'config', 'config.worktree', 'modules']
      .map(name => join(folder, name))
      .filter(path => lstatSync(path, { throwIfNoEntry: false }))
      .map(guarded),
  ];
}

/**
 * In a worktree a file tells where the repository lies. A hostile project may have made it up, to open
 * another folder: the repository has to name the worktree, too.
 */
function findRepositoryOfWorktree(dotGit: string): string | undefined {
  const target = /^gitdir: (.+)$/m.exec(readRegularText(dotGit))?.[1];
  if (!target) return undefined;
  const entry = resolve(dirname(dotGit), target.trim());
  const worktrees = dirname(entry);
  const answer = join(entry, 'gitdir');
  if (basename(worktrees) !== 'worktrees' || !existsSync(answer)) return undefined;
  return resolve(entry, readRegularText(answer).trim()) === dotGit ? dirname(worktrees) : undefined;
}

function guarded(path: string): SandboxMount {
  assertIsNoLink(path);
  return readOnly(path);
}

/** What a link leads to would be opened, and the link itself could be replaced. */
function assertIsNoLink(path: string): void {
  if (!lstatSync(path).isSymbolicLink()) return;
  throw new FatalConfigError(`A sandbox can't protect ${path}, which is a link.`);
}

/** Those of the user's own choice. What they hide in the project is told to `warn`. */
export function collectExtraMounts(
  project: string,
  warn: (line: string) => void,
  text: string = process.env['TARN_SANDBOX_MOUNTS'] ?? '',
): SandboxMount[] {
  return text
    .split(',')
    .filter(mount => mount.trim() !== '')
    .map(mount => {
      const { from, to, opts } = parseSandboxMountSpec(mount);
      const source = resolvePath(from, project);
      const target = to === from ? source : to;
      if (!existsSync(source)) {
        throw new FatalConfigError(`TARN_SANDBOX_MOUNTS names ${source}, which does not exist.`);
      }
      if (!posix.isAbsolute(target)) {
        throw new FatalConfigError(`TARN_SANDBOX_MOUNTS: ${to} is no absolute path.`);
      }
      if (isContainerPathWithinWorkdir(project, target)) {
        warn(`The mount ${mount.trim()} hides files of the project below ${target}.`);
      }
      return { kind: 'bind', from: source, to: target, isReadOnly: opts !== 'rw' };
    });
}

function readOnly(path: string): SandboxMount {
  return { kind: 'bind', from: path, to: path, isReadOnly: true };
}

function writable(path: string): SandboxMount {
  return { kind: 'bind', from: path, to: path, isReadOnly: false };
}

/** For `docker run` and `podman run`, which read the value as a line of a table. */
export function toMountArguments(mounts: readonly SandboxMount[]): string[] {
  return mounts.flatMap(mount => {
    const fields =
      mount.kind === 'empty'
        ? ['type=tmpfs', `target=${mount.to}`]
        : [
            'type=bind',
            `source=${mount.from}`,
            `target=${mount.to}`,
            ...(mount.isReadOnly ? ['readonly'] : []),
          ];
    return ['--mount', fields.map(quoteField).join(',')];
  });
}

function quoteField(field: string): string {
  return /[",\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field;
}
