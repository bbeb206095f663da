import {
  type ChannelConfig,
  parseChannelConfig,
} from '@tarn-code/channel-base/config/channelConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getPlugin, listChannelTypes } from './plugins/pluginRegistry.ts';

export interface ParsedChannel {
  name: string;
  config: ChannelConfig;
}

/**
 * The entries as they are written: in the merged settings a token that itself begins with a dollar would
 * have been read as the name of a variable.
 */
export function readChannelEntries(settings: LoadedSettings): Map<string, unknown> {
  const { systemDefaults, user, workspace, system } = settings;
  const hasWorkspace = settings.isTrusted && settings.workspaceSettingsActive;
  const files = [systemDefaults, user, ...(hasWorkspace ? [workspace] : []), system];
  return new Map(
    files.flatMap(({ originalSettings }) => Object.entries(originalSettings.channels ?? {})),
  );
}

/** Those of the project itself, which a daemon runs for it. */
export function readWorkspaceChannels(settings: LoadedSettings): Map<string, unknown> {
  const { isTrusted, workspaceSettingsActive, workspace, user } = settings;
  if (!isTrusted) return new Map();
  // In the home folder, both are one file.
  const { originalSettings } = workspaceSettingsActive ? workspace : user;
  return new Map(Object.entries(originalSettings.channels ?? {}));
}

/** Those that belong to no project: of the user, and of the machine. */
export function readUserChannels(settings: LoadedSettings): Map<string, unknown> {
  const { workspaceSettingsActive, systemDefaults, user, system } = settings;
  const files = [systemDefaults, ...(workspaceSettingsActive ? [user] : []), system];
  return new Map(
    files.flatMap(({ originalSettings }) => Object.entries(originalSettings.channels ?? {})),
  );
}

/** All when none are named. */
export function selectChannelNames(
  entries: ReadonlyMap<string, unknown>,
  names: readonly string[],
): string[] {
  const selected = names.length > 0 ? [...new Set(names)] : [...entries.keys()];
  if (selected.length === 0) throw new Error('No channels configured in settings.json.');
  const unknown = selected.find(name => !entries.has(name));
  if (unknown !== undefined) throw new Error(`Channel "${unknown}" not found in settings.`);
  return selected;
}

/** Fails at the first fault, before anything has been started. */
export async function parseConfiguredChannels(
  entries: ReadonlyMap<string, unknown>,
  names: readonly string[],
  defaultCwd: string,
): Promise<ParsedChannel[]> {
  const parsed: ParsedChannel[] = [];
  for (const name of names) {
    const entry = entries.get(name);
    if (!isRecord(entry)) {
      throw new Error(
        `Error in channel "${name}": channel is not configured. Add a "${name}" entry under "channels" in settings.json.`,
      );
    }
    try {
      const kind = await getPlugin(String(entry['type']));
      if (!kind) {
        const known = (await listChannelTypes()).join(', ');
        throw new Error(`Its type has to be one of: ${known}.`);
      }
      const options = { resolveEnvVars: 'available', kind } as const;
      parsed.push({ name, config: parseChannelConfig(name, entry, defaultCwd, options) });
    } catch (error) {
      throw new Error(`Error in channel "${name}": ${getErrorMessage(error)}`);
    }
  }
  return parsed;
}

/** All channels share one agent. */
export function selectFirstModel(channels: readonly ParsedChannel[]): string | undefined {
  const models = [...new Set(channels.flatMap(({ config }) => config.model ?? []))];
  const [first] = models;
  if (models.length > 1) {
    writeStderrLineSafe(
      `[Channel] Warning: Multiple models configured (${models.join(', ')}). The agent will use "${first}".`,
    );
  }
  return first;
}
