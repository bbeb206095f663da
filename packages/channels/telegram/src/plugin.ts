/*
 * Describes the Telegram channel to the host: its name, the bot token it needs and how to create
 * it. Creation refuses an unfit session scope first, and loads the channel's module only after
 * that, so listing the plugin stays cheap.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'telegram',
  displayName: 'Telegram',
  requiredConfigFields: ['botToken'],
  defaultSessionScope: 'user',
  management: {
    fields: [
      {
        key: 'botToken',
        label: 'Bot Token',
        kind: 'secret',
        required: true,
        description: 'From @BotFather. "$NAME" stands for a variable',
      },
    ],
  },
  async createChannel(name, config, bridge, options) {
    if (config.sessionScope === 'thread') {
      // Topics of two groups have the same numbers.
      throw new Error(
        `Channel "${name}" can't use sessionScope "thread" with Telegram. Use "chat_thread".`,
      );
    }
    const { TelegramChannel } = await import('./telegramChannel.ts');
    return new TelegramChannel(name, config, bridge, options);
  },
};
