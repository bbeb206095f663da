/*
 * Turns the loose settings of a channel into a checked FeishuConfig, or throws an error that names
 * the channel and mostly the field. Empty texts and null count as unset for text fields, so the
 * defaults apply to them. Webhook settings are returned only in webhook mode, and their absence is
 * what makes the channel open a connection itself.
 */
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { isThisMachine } from '@tarn-code/core/utils/network/addressRanges';
import { DEFAULT_ORIGIN } from './platform.ts';

export interface FeishuConfig {
  clientId: string;
  clientSecret: string;
  /**
   * Ends without a slash, so that paths beginning with one can be added.
   */
  origin: string;
  /** Nothing: the events come by a connection that the channel opens itself. */
  webhook?: WebhookConfig;
  collapsible: boolean;
  collapsibleThreshold: number;
}

export interface WebhookConfig {
  host: string;
  /**
   * May be 0, which lets the system pick a free port.
   */
  port: number;
  path: string;
  encryptKey?: string;
  verificationToken?: string;
}

export function parseFeishuConfig(name: string, { own }: ChannelConfig): FeishuConfig {
  const fail = (field: string, problem: string): never => {
    throw new Error(`Channel "${name}" field "${field}" ${problem}`);
  };
  const readText = (field: string) => {
    const value = own[field];
    if (value === undefined || value === null || value === '') return undefined;
    return typeof value === 'string' ? value : fail(field, 'must be a text.');
  };
  const [clientId, clientSecret] = [readText('clientId'), readText('clientSecret')];
  // Thrown here and not through fail(), as two fields are concerned. It also lets the compiler
  // take both as strings from here on.
  if (!clientId || !clientSecret) {
    throw new Error(
      `Channel "${name}" requires clientId (appId) and clientSecret (appSecret) for Feishu.`,
    );
  }
  const origin = readText('baseUrl') ?? DEFAULT_ORIGIN;
  if (!isSafeOrigin(origin)) fail('baseUrl', 'must be an https address.');
  const mode = readText('connectionMode') ?? 'websocket';
  if (mode !== 'websocket' && mode !== 'webhook') {
    fail('connectionMode', 'must be "websocket" or "webhook".');
  }
  const { collapsible, collapsibleThreshold, webhookPort = DEFAULT_PORT } = own;
  const [encryptKey, verificationToken] = [readText('encryptKey'), readText('verificationToken')];
  // Checked in both modes. A port written as text, such as "9380", is no integer and is refused,
  // and so is null, because the default replaces only undefined.
  const isPort = Number.isInteger(webhookPort) && Number(webhookPort) >= 0;
  if (!isPort || Number(webhookPort) > 65_535) fail('webhookPort', 'must be the number of a port.');
  if (mode === 'webhook' && !encryptKey && !verificationToken) {
    throw new Error(
      `Channel "${name}" requires encryptKey or verificationToken for webhooks: else anybody could write to the agent.`,
    );
  }
  const webhook: WebhookConfig = {
    host: readText('webhookHost') ?? '127.0.0.1',
    port: Number(webhookPort),
    path: readText('webhookPath') ?? '/feishu',
    ...(encryptKey && { encryptKey }),
    ...(verificationToken && { verificationToken }),
  };
  return {
    clientId,
    clientSecret,
    origin: new URL(origin).href.replace(/\/$/, ''),
    ...(mode === 'webhook' && { webhook }),
    collapsible: collapsible === true,
    collapsibleThreshold: Number(collapsibleThreshold) || DEFAULT_THRESHOLD,
  };
}

/** The secret of the app goes there. */
function isSafeOrigin(address: string): boolean {
  // The constructor below throws for what it can't parse, so this is asked first.
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  // Plain http would show the secret to the network, so it is accepted only when the address stays
  // on this machine.
  return protocol === 'https:' || (protocol === 'http:' && isThisMachine(hostname));
}

const DEFAULT_PORT = 9_380;
const DEFAULT_THRESHOLD = 500;
