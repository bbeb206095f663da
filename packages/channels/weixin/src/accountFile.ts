/** What a login has brought, in a folder for each channel: two accounts never answer for each other. */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { getChannelsFolder, toPlainName } from '@tarn-code/channel-base/state/channelPaths';
import { readJsonFile, writeJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { readText } from '@tarn-code/core/utils/json/members';
import type { BotAccess } from './ilinkApi.ts';

export interface WeixinAccount extends BotAccess {
  botId: string;
}

export function getStateDir(channelName: string): string {
  return join(getChannelsFolder(), 'weixin', toPlainName(channelName));
}

/** Nothing when nobody has signed in. */
export function loadAccount(channelName: string): WeixinAccount | undefined {
  try {
    const stored = readJsonFile(accountPath(channelName));
    const [token, baseUrl, botId] = ['token', 'baseUrl', 'botId'].map(key => readText(stored, key));
    return token && baseUrl ? { token, baseUrl, botId: botId ?? '' } : undefined;
  } catch {
    return undefined;
  }
}

export function saveAccount(channelName: string, account: WeixinAccount): void {
  writeJsonFile(accountPath(channelName), account);
}

/** Also what a write that was cut off has left. */
export function clearAccount(channelName: string): void {
  const folder = getStateDir(channelName);
  rmSync(accountPath(channelName), { force: true });
  for (const name of readdirSync(folder)) {
    const isLeft = name.includes(`${ACCOUNT_FILE}.`) && name.endsWith('.tmp');
    if (isLeft) rmSync(join(folder, name), { force: true });
  }
}

function accountPath(channelName: string): string {
  return join(getStateDir(channelName), ACCOUNT_FILE);
}

const ACCOUNT_FILE = 'account.json';
