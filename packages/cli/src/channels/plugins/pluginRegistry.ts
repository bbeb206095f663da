import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { assertManagementDescriptor } from './managementFields.ts';

/** By the names of their packages. Only the small record of each is loaded here. */
const BUILTINS: Readonly<Record<string, () => Promise<ChannelPlugin>>> = {
  telegram: async () => (await import('@tarn-code/channel-telegram/plugin')).plugin,
  weixin: async () => (await import('@tarn-code/channel-weixin/plugin')).plugin,
  skiv: async () => (await import('@tarn-code/channel-skiv/plugin')).plugin,
  wecom: async () => (await import('@tarn-code/channel-wecom/plugin')).plugin,
  feishu: async () => (await import('@tarn-code/channel-feishu/plugin')).plugin,
  qqbot: async () => (await import('@tarn-code/channel-qqbot/plugin')).plugin,
  github: async () => (await import('@tarn-code/channel-github/plugin')).plugin,
};

/** The kind of channel that a settings entry names by its `type`. */
export async function getPlugin(channelType: string): Promise<ChannelPlugin | undefined> {
  return (await loadPlugins()).get(channelType);
}

export async function listChannelTypes(): Promise<string[]> {
  return [...(await loadPlugins()).keys()];
}

/** In the order of their packages. */
export async function listPlugins(): Promise<ChannelPlugin[]> {
  return [...(await loadPlugins()).values()];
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
    if (result.status === 'fulfilled') {
      const plugin = withValidManagement(result.value, labels[index] ?? '');
      found.set(plugin.channelType, plugin);
    } else {
      writeStderrLineSafe(
        `[channel-registry] Failed to load "${labels[index]}" channel: ${getErrorMessage(result.reason)}`,
      );
    }
  }
  return found;
}

/** A plugin with a faulty form works all the same, and is set up by hand. */
function withValidManagement(plugin: ChannelPlugin, label: string): ChannelPlugin {
  try {
    assertManagementDescriptor(plugin);
    return plugin;
  } catch (error) {
    writeStderrLineSafe(
      `[channel-registry] Invalid management metadata in "${label}" channel: ${getErrorMessage(error)}`,
    );
    const { management: _faulty, ...others } = plugin;
    return others;
  }
}
