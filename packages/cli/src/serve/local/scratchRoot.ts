/** Empty folders for clients that begin without a project. Only in the one place that was looked at. */
import type { BigIntStats } from 'node:fs';
import { lstat, mkdir, mkdtemp, realpath, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { hasVerifiableInode } from '@tarn-code/core/utils/files/fileIdentity';
import { isResolvedPathWithinDirectory } from '@tarn-code/core/utils/paths/paths';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';

export interface ManagedScratchRoot {
  canonicalRoot: string;
  device: bigint;
  inode: bigint;
}

export async function prepareManagedScratchRoot(
  root: string,
  startupWorkspaceCwds: readonly string[],
): Promise<ManagedScratchRoot> {
  await mkdir(root, { recursive: true, mode: 0o700 });
  const given = await validateRootStats(root);
  const canonicalRoot = await realpath(root);
  const found = await validateRootStats(canonicalRoot);
  if (!hasVerifiableInode(found.ino)) {
    throw new Error('Managed scratch root identity cannot be verified on this volume');
  }
  if (found.dev !== given.dev || found.ino !== given.ino) {
    throw new Error('Managed scratch root identity changed during validation');
  }
  const overlaps = (cwd: string) =>
    isResolvedPathWithinDirectory(cwd, canonicalRoot) ||
    isResolvedPathWithinDirectory(canonicalRoot, cwd);
  if (startupWorkspaceCwds.some(overlaps)) {
    throw new Error('Managed scratch root conflicts with a startup workspace');
  }
  return { canonicalRoot, device: found.dev, inode: found.ino };
}

export async function revalidateManagedScratchRoot({
  canonicalRoot,
  device,
  inode,
}: ManagedScratchRoot): Promise<void> {
  const found = await validateRootStats(canonicalRoot);
  if (found.dev !== device || found.ino !== inode) {
    throw new Error('Managed scratch root identity changed');
  }
  if ((await realpath(canonicalRoot)) !== canonicalRoot) {
    throw new Error('Managed scratch root canonical path changed');
  }
}

export async function createManagedScratchDirectory(root: ManagedScratchRoot): Promise<string> {
  await revalidateManagedScratchRoot(root);
  const folder = await realpath(await mkdtemp(join(root.canonicalRoot, 'scratch-')));
  if (dirname(folder) !== root.canonicalRoot) {
    throw new Error('Managed scratch directory escaped its accepted root');
  }
  await revalidateManagedScratchRoot(root);
  return folder;
}

async function validateRootStats(path: string): Promise<BigIntStats> {
  const found = await lstat(path, { bigint: true });
  if (!found.isDirectory()) {
    throw new Error('Managed scratch root must be a non-symlink directory');
  }
  if (process.getuid && found.uid !== BigInt(process.getuid())) {
    throw new Error('Managed scratch root must be owned by the daemon user');
  }
  if (process.platform !== 'win32' && (found.mode & 0o077n) !== 0n) {
    throw new Error('Managed scratch root must be accessible only to its owner');
  }
  return found;
}

/** The folders of one daemon. What the user has put into them stays. */
class ScratchFolders {
  private readonly startupWorkspaceCwds: readonly string[];
  private readonly made = new Set<string>();
  private root: ManagedScratchRoot | undefined;

  constructor(startupWorkspaceCwds: readonly string[]) {
    this.startupWorkspaceCwds = startupWorkspaceCwds;
  }

  async create(): Promise<string> {
    const path = join(Storage.getGlobalTarnDir(), 'scratch');
    this.root ??= await prepareManagedScratchRoot(path, this.startupWorkspaceCwds);
    const folder = await createManagedScratchDirectory(this.root);
    this.made.add(folder);
    return folder;
  }

  async removeIfEmpty(path: string): Promise<void> {
    if (this.made.delete(path)) await rmdir(path).catch(() => {});
  }

  async end(): Promise<void> {
    await Promise.all([...this.made].map(path => this.removeIfEmpty(path)));
  }
}

export const scratchFolders = hostedService(
  'scratch folders',
  ({ options }: ServeDaemon) => new ScratchFolders(options.workspace),
  folders => folders.end(),
);
