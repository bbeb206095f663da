import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { getChannelsFolder } from '@tarn-code/channel-base/state/channelPaths';
import { writeJsonFile } from '@tarn-code/channel-base/state/jsonFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

/** How a channel stands, for `tarn channel status`. */
export interface ChannelStatus {
  /** The name of its bot, once it is connected. */
  bot?: string;
  problem?: string;
}

export interface ChannelStatusStore {
  set(name: string, status: ChannelStatus): void;
  get(name: string): ChannelStatus;
}

/** What the running service says about its channels, also to other terminals. */
export class ChannelStatusFile implements ChannelStatusStore {
  private readonly channels = new Map<string, ChannelStatus>();

  set(name: string, status: ChannelStatus): void {
    this.channels.set(name, status);
    writeJsonFile(getPath(), Object.fromEntries(this.channels));
  }

  get(name: string): ChannelStatus {
    return this.channels.get(name) ?? {};
  }
}

/** Several projects of a daemon may have a channel of one name. */
export function getStatusKey(name: string, workspaceCwd?: string): string {
  return workspaceCwd === undefined ? name : `${workspaceCwd}:${name}`;
}

export function readChannelStatus(): Map<string, ChannelStatus> {
  const path = getPath();
  const stored = existsSync(path) ? parseJson(readFileSync(path, 'utf8')) : undefined;
  if (!isRecord(stored)) return new Map();
  return new Map(
    Object.entries(stored).map(([name, status]) => [name, isRecord(status) ? status : {}]),
  );
}

/** "telegram: connected as @my_bot" */
export function describeChannelStatus(name: string, { bot, problem }: ChannelStatus): string {
  const state = bot ? `connected as ${bot}` : 'not connected';
  return problem ? `${name}: ${state}. ${problem}` : `${name}: ${state}`;
}

function getPath(): string {
  return join(getChannelsFolder(), 'status.json');
}
