/** Finds the file or folder that a mention names, and whether it may be read. */
import type { BigIntStats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { describeReadDenial, findReadDenial } from '../../permissions/deniedReads.ts';
import { getRealPath, isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';
import { getClipboardFolder } from './clipboardFolder.ts';
import { getMentionTargets } from './mentionSyntax.ts';

/**
 * `identity` holds the stats taken at the check. Readers compare them again, so that a file
 * swapped in later is noticed.
 */
export type FileMention =
  | { kind: 'file' | 'directory'; realPath: string; displayPath: string; identity: BigIntStats }
  | { kind: 'refused'; displayPath: string; reason: string };

export type MentionFilesConfig = Pick<
  Config,
  | 'getTargetDir'
  | 'getWorkspaceContext'
  | 'getFileService'
  | 'getFileFilteringOptions'
  | 'getPermissionManager'
>;

/** Nothing when there is no such file: then the mention is text. */
export async function resolveFileMention(
  raw: string,
  config: MentionFilesConfig,
): Promise<FileMention | undefined> {
  // The target folder is searched first, and the set keeps it from being searched twice.
  const folders = new Set([
    config.getTargetDir(),
    ...config.getWorkspaceContext().getDirectories(),
  ]);
  // The likelier name is tried in every folder before a shorter one: `a.ts,` everywhere, then
  // `a.ts`.
  for (const target of getMentionTargets(raw)) {
    for (const folder of folders) {
      const file = path.resolve(folder, target);
      const found = await findTarget(file);
      if (!found) continue;
      // A denied file ends the search, so no file of that name in another folder takes its place.
      const rule = findReadDenial(config, file);
      if (rule === undefined) return judge(target, found, config);
      return { kind: 'refused', displayPath: target, reason: describeReadDenial(rule) };
    }
  }
  return undefined;
}

interface FoundTarget {
  realPath: string;
  identity: BigIntStats;
}

async function findTarget(file: string): Promise<FoundTarget | undefined> {
  try {
    const realPath = await realpath(file);
    // The stats are those of the resolved path, not of a link that led there.
    return { realPath, identity: await lstat(realPath, { bigint: true }) };
  } catch {
    // Any failure counts as not found, and the search goes on.
    return undefined;
  }
}

/** Everything is decided by the real path: links may lead anywhere. */
function judge(
  target: string,
  { realPath, identity }: FoundTarget,
  config: MentionFilesConfig,
): FileMention {
  const displayPath = target.replaceAll(path.sep, '/');
  const refuse = (reason: string): FileMention => ({ kind: 'refused', displayPath, reason });
  const root = config
    .getWorkspaceContext()
    .getDirectories()
    .map(getRealPath)
    .find(folder => isResolvedPathWithinDirectory(realPath, folder));
  // Pasted pictures may lie outside of the workspace. They have no root, so the ignore rules below
  // are not asked about them.
  if (!root && !isResolvedPathWithinDirectory(realPath, getRealPath(getClipboardFolder()))) {
    return refuse('It lies outside of the workspace, so it was not read.');
  }
  const isDirectory = identity.isDirectory();
  // Sockets, pipes and devices end here.
  if (!isDirectory && !identity.isFile()) return refuse('It is no regular file.');
  if (root && isIgnored(realPath, isDirectory, root, config)) {
    return refuse('The ignore rules of the project keep it from being read.');
  }
  return { kind: isDirectory ? 'directory' : 'file', realPath, displayPath, identity };
}

function isIgnored(
  realPath: string,
  isDirectory: boolean,
  root: string,
  config: MentionFilesConfig,
): boolean {
  // The root has an empty relative path, which no ignore rule can be asked about.
  if (realPath === root) return false;
  const options = config.getFileFilteringOptions();
  const own = config.getFileService();
  // Rules are relative to a root, so a file in another workspace folder needs a service made for
  // that folder.
  const service = getRealPath(own.root) === root ? own : new FileDiscoveryService(root, options);
  const relative = path.relative(root, realPath);
  // A folder is passed with a separator at its end, so `build` is asked about as `build/`.
  return service.shouldIgnoreFile(isDirectory ? relative + path.sep : relative, options);
}
