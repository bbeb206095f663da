import { join } from 'node:path';
import { getChannelsFolder, toPlainName } from '@tarn-code/channel-base/state/channelPaths';
import { readJsonFile, writeJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { readText } from '@tarn-code/core/utils/json/members';

export interface BotCredentials {
  appId: string;
  appSecret: string;
}

/** What a code has brought, for one channel. */
export function getCredsFilePath(channelName: string): string {
  return join(getChannelsFolder(), 'qq', `${toPlainName(channelName)}.json`);
}

/** Nothing for a file that is missing, broken or incomplete. */
export function loadCredentials(path: string): BotCredentials | undefined {
  try {
    const stored = readJsonFile(path);
    const appId = readText(stored, 'appId');
    const appSecret = readText(stored, 'appSecret');
    return appId && appSecret ? { appId, appSecret } : undefined;
  } catch {
    return undefined;
  }
}

export function saveCredentials(path: string, appId: string, appSecret: string): void {
  writeJsonFile(path, { appId, appSecret });
}
