import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'github',
  displayName: 'GitHub',
  requiredConfigFields: [],
  defaultSessionScope: 'chat_thread',
  // GitHub has no private answer: a code for a stranger would be a public comment.
  defaults: { senderPolicy: 'allowlist', groupPolicy: 'allowlist', dispatchMode: 'followup' },
  async createChannel(name, config, bridge, options) {
    const refuse = (field: string, value: string, use: string) => {
      throw new Error(`Channel "${name}" can't use ${field} "${value}" with GitHub. Use "${use}".`);
    };
    // Issue 7 of a private and of a public repository would share one conversation.
    if (config.sessionScope === 'thread') refuse('sessionScope', 'thread', 'chat_thread');
    // In a turn for several comments it is unclear whom the answer is for.
    if (config.dispatchMode !== 'followup') {
      refuse('dispatchMode', config.dispatchMode, 'followup');
    }
    if (config.senderPolicy === 'pairing') refuse('senderPolicy', 'pairing', 'allowlist');
    if (config.groupPolicy === 'pairing') refuse('groupPolicy', 'pairing', 'allowlist');
    const { GithubChannel } = await import('./githubChannel.ts');
    return new GithubChannel(name, config, bridge, options);
  },
};
