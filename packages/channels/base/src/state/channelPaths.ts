import { createHash } from 'node:crypto';
import { basename, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { canonicalizeWorkspacePath } from '@tarn-code/core/utils/paths/paths';

/** What all channels of this user keep. */
export function getChannelsFolder(): string {
  return join(Storage.getGlobalTarnDir(), 'channels');
}

/** Two projects with a channel of the same name share no approvals. */
export function getWorkspaceChannelsFolder(workspaceCwd: string): string {
  return join(getChannelsFolder(), getWorkspaceScopeDirName(workspaceCwd));
}

export function getWorkspaceScopeDirName(workspaceCwd: string): string {
  const path = canonicalizeWorkspacePath(workspaceCwd);
  const hash = createHash('sha256').update(path).digest('hex').slice(0, 12);
  const name = basename(path)
    .replace(/[^\w.-]/g, '_')
    .slice(0, 32);
  return name ? `${name}-${hash}` : hash;
}

/** The name of a channel as the beginning of a file's name. */
export function toStateFileName(channelName: string, suffix: string): string {
  return `${encodeURIComponent(channelName)}${suffix}`;
}

/** The same as a plain word, for folders and files that people look at. Two channels never share one. */
export function toPlainName(channelName: string): string {
  const plain = channelName.replace(/[^\w-]/g, '_');
  if (plain === channelName) return plain;
  return `${plain}-${createHash('sha256').update(channelName).digest('hex').slice(0, 12)}`;
}
