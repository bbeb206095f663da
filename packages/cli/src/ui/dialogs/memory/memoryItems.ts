/** What the dialog of the memories offers, and how it is opened. */
import { mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import {
  getContextFilePath,
  writeWorkspaceContextFile,
} from '@tarn-code/core/memory/contextFiles/contextFileWriter';
import { getAutoMemoryRoot, getUserAutoMemoryRoot } from '@tarn-code/core/memory/store/memoryPaths';
import { formatDisplayPath } from '@tarn-code/core/utils/paths/paths';
import {
  launchDetached,
  shouldAttemptBrowserLaunch,
} from '@tarn-code/core/utils/process/openBrowser';
import { t } from '../../../i18n/translate.ts';

export interface MemoryItem {
  label: string;
  value: 'global' | 'project';
  /** A folder of memories, or a context file where the session keeps none. */
  action: 'folder' | 'file';
  description: string;
  path: string;
}

type MemoryOwner = Pick<Config, 'isManagedMemoryAvailable' | 'getProjectRoot' | 'getTargetDir'>;

export function getMemoryItems(config: MemoryOwner): MemoryItem[] {
  const projectRoot = config.getProjectRoot();
  const folder = config.getTargetDir();
  const describe = (shown: string) => t('Saved in {{path}}', { path: shown });
  const user = { label: t('User memory'), value: 'global' } as const;
  const project = { label: t('Project memory'), value: 'project' } as const;
  if (config.isManagedMemoryAvailable()) {
    const toFolder = (target: string) => ({
      ...({ action: 'folder', path: target } as const),
      description: describe(formatDisplayPath(target, folder)),
    });
    return [
      { ...user, ...toFolder(getUserAutoMemoryRoot()) },
      { ...project, ...toFolder(getAutoMemoryRoot(projectRoot)) },
    ];
  }
  const userFile = getContextFilePath('global', projectRoot);
  const projectFile = getContextFilePath('workspace', projectRoot);
  const shown = path.relative(folder, projectFile) || path.basename(projectFile);
  return [
    {
      ...user,
      action: 'file',
      path: userFile,
      description: describe(formatDisplayPath(userFile, folder)),
    },
    { ...project, action: 'file', path: projectFile, description: describe(shown) },
  ];
}

/** Completes when the file browser has been started, or when the editor was closed. */
export async function openMemory(
  item: MemoryItem,
  projectRoot: string,
  launchEditor: (file: string) => Promise<void>,
): Promise<void> {
  if (item.action === 'folder') {
    await mkdir(item.path, { recursive: true });
    return openFolderPath(item.path);
  }
  const scope = item.value === 'global' ? 'global' : 'workspace';
  const exists = await stat(item.path).then(
    () => true,
    () => false,
  );
  if (!exists)
    await writeWorkspaceContextFile({ scope, projectRoot, mode: 'replace', content: '' });
  await launchEditor(item.path);
}

/** Completes as soon as the program has started. Fails when there is none, or no screen for it. */
export async function openFolderPath(
  folder: string,
  platform: NodeJS.Platform = process.platform,
): Promise<void> {
  // Over a remote login, an opener ends without a word and without a window.
  if (!shouldAttemptBrowserLaunch({ ignoreBrowserBlocklist: true }, process.env, platform)) {
    throw Object.assign(new Error(`No file browser for ${folder}`), { code: 'ENOENT' });
  }
  await launchDetached(OPENERS[platform] ?? 'xdg-open', [folder]);
}

const OPENERS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'open', win32: 'explorer' };
