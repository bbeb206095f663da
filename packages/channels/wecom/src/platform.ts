/** What the kit of the platform calls things. No such value stands anywhere else. */
export const DEFAULT_ADDRESS = 'wss://openws.work.weixin.qq.com';
export const MESSAGE_EVENTS = [
  'message.text',
  'message.image',
  'message.mixed',
  'message.voice',
  'message.file',
  'message.video',
] as const;
export const KICK_EVENT = 'event.disconnected_event';
export const MAX_MESSAGE_BYTES = 20_000;
