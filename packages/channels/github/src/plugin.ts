import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { failField } from '@tarn-code/channel-base/config/fields';

export const plugin: ChannelPlugin = {
  channelType: 'github',
  displayName: 'GitHub',
  requiredConfigFields: [],
  defaultSessionScope: 'chat_thread',
  // GitHub has no private answer: a code for a stranger would be a public comment.
  defaults: { senderPolicy: 'allowlist', groupPolicy: 'allowlist', dispatchMode: 'followup' },
  async createChannel(name, config, bridge, options) {
    const { sessionScope, dispatchMode, senderPolicy, groupPolicy } = config;
    const refuse = (field: string, use: string) =>
      failField(name, field, `must be "${use}" on GitHub.`);
    // Issue 7 of a private and of a public repository would share one conversation.
    if (sessionScope === 'thread') refuse('sessionScope', 'chat_thread');
    // In a turn for several comments it is unclear whom the answer is for.
    if (dispatchMode !== 'followup') refuse('dispatchMode', 'followup');
    if (senderPolicy === 'pairing') refuse('senderPolicy', 'allowlist');
    if (groupPolicy === 'pairing') refuse('groupPolicy', 'allowlist');
    const { GithubChannel } = await import('./githubChannel.ts');
    return new GithubChannel(name, config, bridge, options);
  },
};
