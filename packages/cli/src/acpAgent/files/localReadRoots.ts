import { tmpdir } from 'node:os';
import { delimiter, isAbsolute } from 'node:path';
import { type FolderOwner, getOwnFolders } from '@tarn-code/core/files/ownFolders';
import { getRealPath, isSubpath } from '@tarn-code/core/utils/paths/paths';

/** Files below these the agent reads itself: an editor knows only those of its project. */
export function buildAcpLocalReadRoots(config: FolderOwner): string[] {
  const temporary = tmpdir();
  // A project may lie there, and the editor has its files open.
  const isShared = isSubpath(getRealPath(temporary), getRealPath(config.getTargetDir()));
  return [
    ...getOwnFolders(config),
    ...(isShared ? [] : [temporary]),
    ...parseAcpLocalReadRootsEnv(),
  ];
}

/** Absolute folders, separated like those of `PATH`. */
function parseAcpLocalReadRootsEnv(
  text = process.env['TARN_ACP_LOCAL_READ_ROOTS'] ?? '',
): string[] {
  return text.split(delimiter).filter(isAbsolute);
}
