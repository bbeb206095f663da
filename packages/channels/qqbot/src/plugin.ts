import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'qq',
  displayName: 'QQ',
  // A bot that was bound by a code has them in a file.
  requiredConfigFields: [],
  async login(request) {
    const { appID, appSecret } = request.config.own;
    if (appID && appSecret) {
      throw new Error('It needs no login: its appID and appSecret stand in the settings.');
    }
    const { bindByCode } = await import('./qrBinding.ts');
    await bindByCode(request);
  },
  async createChannel(name, config, bridge, options) {
    const { QQChannel } = await import('./qqChannel.ts');
    return new QQChannel(name, config, bridge, options);
  },
};
