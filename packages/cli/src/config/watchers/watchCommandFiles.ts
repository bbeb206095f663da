import { join, relative } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { watchFolders } from '@tarn-code/core/files/watchFolders';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { listFolderTree } from '@tarn-code/core/utils/files/folderTree';

type WatchedConfig = Pick<Config, 'getStorage' | 'getWorkspaceContext' | 'isTrustedFolder'>;

/** Tells when the Markdown files change that are slash commands. Gives a function that ends it. */
export function watchCommandFiles(config: WatchedConfig, onChange: () => void): () => void {
  let timer: NodeJS.Timeout | undefined;
  let stopCurrent = () => {};
  let hasEnded = false;

  const watch = async () => {
    const stop = await watchFolders(
      'commands',
      getFolders(config),
      listInnerFolders,
      scheduleChange,
    );
    stopCurrent();
    stopCurrent = stop;
    if (hasEnded) stop();
  };
  const scheduleChange = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      // Watches first: what changes while the files are read is told once more.
      watch().then(() => hasEnded || onChange(), warn);
    }, DEBOUNCE_MS);
    timer.unref();
  };

  watch().catch(warn);
  const stopFollowing = config.getWorkspaceContext().onDirectoriesChanged(scheduleChange);
  return () => {
    hasEnded = true;
    clearTimeout(timer);
    stopFollowing();
    stopCurrent();
  };
}

const DEBOUNCE_MS = 150;

/** Those of extensions have a watcher of their own. */
function getFolders(config: WatchedConfig): string[] {
  const user = Storage.getUserCommandsDir();
  const project = config.getStorage().getProjectCommandsDir();
  return mayRunProjectCode(config.isTrustedFolder()) ? [...new Set([user, project])] : [user];
}

/** All below it. Links are not followed: they may lead anywhere, and back again. */
async function listInnerFolders(root: string): Promise<string[]> {
  const entries = await listFolderTree(root);
  return entries
    .filter(entry => entry.isDirectory())
    .map(({ parentPath, name }) => relative(root, join(parentPath, name)));
}

function warn(error: unknown): void {
  createDebugLogger('WATCHERS').warn('Changes of command files go unnoticed:', error);
}
