/*
 * Describes the Weixin channel to the host. The login and the channel itself are imported when
 * they are first called, so loading the plugin loads neither.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';

export const plugin: ChannelPlugin = {
  channelType: 'weixin',
  displayName: 'Weixin',
  // The login brings what it needs.
  requiredConfigFields: [],
  async login(request) {
    const { loginByCode } = await import('./qrLogin.ts');
    await loginByCode(request);
  },
  async createChannel(name, config, bridge, options) {
    const { WeixinChannel } = await import('./weixinChannel.ts');
    return new WeixinChannel(name, config, bridge, options);
  },
};
