/*
 * Describes the WeCom channel to the program: the settings it requires, how a form shows them, and
 * how a channel is created from them.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'wecom',
  displayName: 'WeCom',
  requiredConfigFields: ['botId', 'secret'],
  defaultSessionScope: 'user',
  management: {
    fields: [
      { key: 'botId', label: 'Bot ID', kind: 'string', required: true },
      {
        key: 'secret',
        label: 'Secret',
        kind: 'secret',
        required: true,
        description: 'From the page of your bot. "$NAME" stands for a variable',
      },
    ],
  },
  async createChannel(name, config, bridge, options) {
    // Loaded on demand, so that reading this description does not load the channel itself.
    const { WeComChannel } = await import('./weComChannel.ts');
    return new WeComChannel(name, config, bridge, options);
  },
};
