import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

/** By the names of their packages. Only the small record of each is loaded here. */
const BUILTINS: Readonly<Record<string, () => Promise<ChannelPlugin>>> = {
  telegram: async () => (await import('@tarn-code/channel-telegram/plugin')).plugin,
};

/** The kind of channel that a settings entry names by its `type`. */
export async function getPlugin(channelType: string): Promise<ChannelPlugin | undefined> {
  return (await loadPlugins()).get(channelType);
}

export async function listChannelTypes(): Promise<string[]> {
  return [...(await loadPlugins()).keys()];
}

let plugins: Promise<ReadonlyMap<string, ChannelPlugin>> | undefined;

function loadPlugins(): Promise<ReadonlyMap<string, ChannelPlugin>> {
  plugins ??= ensureBuiltins();
  return plugins;
}

/** One that can't be loaded stops none of the others. */
async function ensureBuiltins(): Promise<ReadonlyMap<string, ChannelPlugin>> {
  const labels = Object.keys(BUILTINS);
  const loaded = await Promise.allSettled(Object.values(BUILTINS).map(load => load()));
  const found = new Map<string, ChannelPlugin>();
  for (const [index, result] of loaded.entries()) {
    if (result.status === 'fulfilled') found.set(result.value.channelType, result.value);
    else {
      writeStderrLineSafe(
        `[channel-registry] Failed to load "${labels[index]}" channel: ${getErrorMessage(result.reason)}`,
      );
    }
  }
  return found;
}
