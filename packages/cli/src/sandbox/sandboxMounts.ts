/** What the program in the container sees of the machine. */
import { existsSync, lstatSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join, posix, relative } from 'node:path';
import { getHomeDir, resolvePath } from '@tarn-code/core/config/storage/homeFolder';
import { isPathWithinDirectory } from '@tarn-code/core/config/storage/pathContainment';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getAutoMemoryRoot } from '@tarn-code/core/memory/store/memoryPaths';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { realpathNearestExisting } from '@tarn-code/core/utils/paths/symlinks';
import { getSystemDefaultsPath, getSystemSettingsPath } from '../config/settings/settingsPaths.ts';
import { collectProjectMounts } from './projectMounts.ts';
import { getDepth, readOnly, type SandboxMount, writable } from './sandboxMount.ts';
import { getSharedFolders, type SandboxState } from './sandboxState.ts';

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
  const plain = posix.normalize(path.replaceAll('\\', '/')).replace(/(?<!\/)\/+$/, '');
  return plain.toLowerCase() || '/';
}

/** Later mounts lie on top of earlier ones. Without a state the shared folders themselves are open. */
export function collectSandboxMounts(
  project: string,
  programFolder: string,
  state?: SandboxState,
): SandboxMount[] {
  assertIsProject(project);
  return holdParents([
    ...collectUserMounts(project, state),
    // An update may have put the program into the user's folder, too.
    readOnly(programFolder),
    ...[getSystemSettingsPath(), getSystemDefaultsPath()].filter(existsSync).map(readOnly),
    ...findLinkedSettings(project).map(readOnly),
    ...collectProjectMounts(project),
  ]);
}

/** Many keep their settings in a repository, with links to it in the per-user folder. */
function findLinkedSettings(project: string): string[] {
  const home = Storage.getGlobalTarnDir();
  return readdirSync(home, { withFileTypes: true })
    .filter(entry => entry.isSymbolicLink())
    .map(({ name }) => realpathNearestExisting(join(home, name)))
    .filter(path => existsSync(path) && isPathWithinDirectory(path, project));
}

/**
 * A folder that is a mount can't be moved away. One that only holds a guarded place could be, and another
 * with the same names be put there.
 */
function holdParents(mounts: readonly SandboxMount[]): SandboxMount[] {
  const places = new Map(mounts.map(mount => [mount.to, mount]));
  for (const mount of mounts) {
    const parents: string[] = [];
    let parent = dirname(mount.to);
    while (!places.has(parent) && parent !== dirname(parent)) {
      parents.push(parent);
      parent = dirname(parent);
    }
    const around = places.get(parent);
    if (around?.kind !== 'bind' || around.isReadOnly) continue;
    for (const to of parents) {
      places.set(to, { ...around, from: join(around.from, relative(around.to, to)), to });
    }
  }
  return [...places.values()].toSorted((a, b) => getDepth(a.to) - getDepth(b.to));
}

/** With these as the project, everything would be open. */
export function assertIsProject(project: string): void {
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
function collectUserMounts(project: string, state: SandboxState | undefined): SandboxMount[] {
  const home = Storage.getGlobalTarnDir();
  const storage = new Storage(project);
  const ownFolders = [storage.getProjectDir(), storage.getProjectTempDir()];
  const locks = join(Storage.getRuntimeBaseDir(), 'session-locks');
  const shared = state?.folders ?? getSharedFolders().map(({ path }) => ({ from: path, to: path }));
  const memories = join(Storage.getMemoriesDir(), 'projects');
  const ownMemory = getAutoMemoryRoot(project);
  const ofOthers = [...OF_OTHER_PROJECTS.map(name => join(home, name)), memories];
  // The container tool would make them as another user, and what is not there can't be hidden when it
  // comes later.
  for (const folder of [...ownFolders, locks, ...ofOthers, ...shared.map(({ from }) => from)]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }
  return [
    readOnly(home),
    ...[...ofOthers, ...ownFolders.map(dirname)].map((to): SandboxMount => ({ kind: 'empty', to })),
    // Users may keep it in the project.
    ...[ownMemory]
      .filter(it => existsSync(it) && isPathWithinDirectory(it, memories))
      .map(readOnly),
    ...[...ownFolders, locks].map(writable),
    ...(state?.closedTranscripts ?? []).map(readOnly),
    ...shared.map((folder): SandboxMount => ({ kind: 'bind', ...folder, isReadOnly: false })),
  ];
}

/**
 * Copies of their files, what was made from their conversations, talks with members of chats, and the way to
 * the daemon. What would be written there, and be
 * gone with the container, is refused instead.
 */
const OF_OTHER_PROJECTS = [
  'worktrees',
  'arena',
  'artifacts',
  'insights',
  'teams',
  'tasks',
  'sandboxes',
  'sessions-live',
  'scratch',
  'channels',
  'daemon',
];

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

/**
 * For `docker run` and `podman run`, which read the value as a line of a table, and refuse two mounts at
 * one place. What is to be hidden gets a folder below `emptyFolder`: in file systems that the tools make
 * themselves, Podman copies what lay there before.
 */
export function toMountArguments(mounts: readonly SandboxMount[], emptyFolder: string): string[] {
  const places = [...new Map(mounts.map(mount => [mount.to, mount])).values()];
  return places.flatMap((mount, index) => {
    const isEmpty = mount.kind === 'empty';
    const source = isEmpty ? join(emptyFolder, String(index)) : mount.from;
    if (isEmpty) createEmptyFolder(source, mount.to, places);
    const fields = ['type=bind', `source=${source}`, `target=${mount.to}`];
    if (isEmpty || mount.isReadOnly) fields.push('readonly');
    return ['--mount', fields.map(quoteField).join(',')];
  });
}

/** Nothing can be made in it later, so it has a place for each mount that lies in it. */
function createEmptyFolder(folder: string, target: string, mounts: readonly SandboxMount[]): void {
  mkdirSync(folder, { recursive: true });
  for (const mount of mounts) {
    const path = relative(target, mount.to);
    if (path === '' || path.startsWith('..') || mount.kind === 'empty') continue;
    if (lstatSync(mount.from).isDirectory()) mkdirSync(join(folder, path), { recursive: true });
    else {
      mkdirSync(dirname(join(folder, path)), { recursive: true });
      writeFileSync(join(folder, path), '');
    }
  }
}

function quoteField(field: string): string {
  return /[",\n]/.test(field) ? `"${field.replaceAll('"', '""')}"` : field;
}
