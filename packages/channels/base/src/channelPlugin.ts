import type { ChannelBridge } from './bridge/channelBridge.ts';
import type { ChannelBase, ChannelOptions } from './channelBase.ts';
import type { ChannelConfig, ChannelKind } from './config/channelConfig.ts';

/** What each adapter exports as `plugin`. The record is small: the adapter itself is loaded when it is made. */
export interface ChannelPlugin extends ChannelKind {
  /** The value of `type` in the settings. */
  channelType: string;
  displayName: string;
  createChannel(
    name: string,
    config: ChannelConfig,
    bridge: ChannelBridge,
    options: ChannelOptions,
  ): ChannelBase | Promise<ChannelBase>;
}
