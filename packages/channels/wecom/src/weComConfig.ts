/*
 * Turns the raw settings of a channel into checked ones, or throws an error that names the
 * channel.
 */
import type { RawEntry } from '@tarn-code/channel-base/config/fields';

export interface WeComConfig {
  botId: string;
  secret: string;
  /** Of the platform unless given. */
  wsUrl?: string;
}

export function parseWeComConfig(name: string, { botId, secret, wsUrl }: RawEntry): WeComConfig {
  if (typeof botId !== 'string' || typeof secret !== 'string' || !botId || !secret) {
    throw new Error(`Channel "${name}" requires botId and secret for WeCom.`);
  }
  // An empty field counts as not given. Without wsUrl the connection takes DEFAULT_ADDRESS.
  if (wsUrl === undefined || wsUrl === null || wsUrl === '') return { botId, secret };
  // canParse() comes first, because new URL() would throw its own error on a malformed address.
  const isSafe =
    typeof wsUrl === 'string' && URL.canParse(wsUrl) && new URL(wsUrl).protocol === 'wss:';
  if (!isSafe) throw new Error(`Channel "${name}" requires wsUrl to use wss://.`);
  return { botId, secret, wsUrl };
}
