/*
 * Describes the channel to its host: the settings it needs, and how to create it from them.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'feishu',
  displayName: 'Feishu',
  requiredConfigFields: ['clientId', 'clientSecret'],
  defaultSessionScope: 'user',
  management: {
    fields: [
      { key: 'clientId', label: 'App ID', kind: 'string', required: true },
      {
        key: 'clientSecret',
        label: 'App Secret',
        kind: 'secret',
        required: true,
        description: 'From the page of your app. "$NAME" stands for a variable',
      },
    ],
  },
  async createChannel(name, config, bridge, options) {
    // Imported only here, so that reading the description doesn't load the channel with all it
    // depends on.
    const { FeishuChannel } = await import('./feishuChannel.ts');
    return new FeishuChannel(name, config, bridge, options);
  },
};
