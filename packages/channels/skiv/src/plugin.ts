/*
 * Describes the channel type skiv to its host: the defaults, the fields an operator can set, and
 * the factory that makes the channel.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { failField } from '@tarn-code/channel-base/config/fields';

export const plugin: ChannelPlugin = {
  channelType: 'skiv',
  displayName: 'Chimewell Workspace',
  requiredConfigFields: [],
  defaultSessionScope: 'user',
  defaults: { dispatchMode: 'followup' },
  management: {
    fields: [
      {
        key: 'profile',
        label: 'Login Profile',
        kind: 'string',
        description: 'Of the program skiv. The current one unless given',
      },
      {
        key: 'executable',
        label: 'Program',
        kind: 'string',
        default: 'skiv',
        description: 'Its name or path',
      },
      { key: 'startReaction', label: 'Reaction While Working', kind: 'string' },
      { key: 'endReaction', label: 'Reaction When Done', kind: 'string' },
    ],
  },
  // Accepts no other dispatchMode than the one in the defaults above, so the two have to be
  // changed together.
  async createChannel(name, config, bridge, options) {
    if (config.dispatchMode !== 'followup') {
      // In a turn for several requests it would be unclear which comment answers whom.
      failField(name, 'dispatchMode', 'must be "followup" with SKIV.');
    }
    // Imported only when a channel is made, so that reading this description does not load the
    // client, the polling and the rest of the channel.
    const { SkivChannel } = await import('./skivChannel.ts');
    return new SkivChannel(name, config, bridge, options);
  },
};
