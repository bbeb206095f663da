/*
 * Turns the channel's own options into checked settings for GitHub, or throws an error that names
 * the channel. The base address gets its final form first, and the host name for `gh` is derived
 * from that form, so both describe the same server. The filter of notification reasons is checked
 * against a fixed set.
 */
import type { ChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { GITHUB_HOST, getGithubApiUrl } from '@tarn-code/core/git/platforms/platformHosts';

export interface GithubSettings {
  /** Without a slash at the end. */
  baseUrl: string;
  /** For which `gh` has the login. */
  hostname: string;
  /** Nothing: every notification counts. */
  reasonFilter: ReadonlySet<string> | undefined;
}

export function parseGithubSettings(name: string, config: ChannelConfig): GithubSettings {
  const { baseUrl = getGithubApiUrl() } = config.own;
  const address = String(baseUrl).replace(/(?<!\/)\/+$/, '');
  return {
    baseUrl: address,
    hostname: ghHostname(name, address),
    reasonFilter: normalizeReasonFilter(config, name),
  };
}

export function ghHostname(name: string, baseUrl: string): string {
  const address = URL.canParse(baseUrl) ? new URL(baseUrl) : undefined;
  if (!address?.host) throw new Error(`[Channel:${name}] baseUrl is not a valid URL: ${baseUrl}`);
  if (address.protocol !== 'https:') {
    throw new Error(`[Channel:${name}] local GitHub CLI authentication requires an HTTPS baseUrl.`);
  }
  const { host } = address;
  const hostname = host === PUBLIC_API_HOST ? GITHUB_HOST : host;
  if (hostname.startsWith('-') || !GH_HOSTNAME_RE.test(hostname)) {
    throw new Error(`[Channel:${name}] baseUrl hostname is invalid: ${hostname}`);
  }
  return hostname;
}

export function normalizeReasonFilter(
  { own }: Pick<ChannelConfig, 'own'>,
  name: string,
): ReadonlySet<string> | undefined {
  const { reasonFilter } = own;
  if (reasonFilter === undefined || reasonFilter === null) return undefined;
  if (!Array.isArray(reasonFilter)) {
    throw new Error(
      `reasonFilter for channel ${name} must be an array of GitHub notification reasons.`,
    );
  }
  if (!reasonFilter.every(entry => typeof entry === 'string')) {
    throw new Error(`reasonFilter entries for channel ${name} must be strings.`);
  }
  const reasons = reasonFilter.map(entry => entry.trim().toLowerCase()).filter(Boolean);
  const unknown = reasons.filter(reason => !KNOWN_NOTIFICATION_REASONS.has(reason));
  if (unknown.length > 0) {
    throw new Error(`Unrecognized reasonFilter values for channel ${name}: ${unknown.join(', ')}`);
  }
  // An empty list, or one of blanks, means the same as no filter, and doesn't shut out everything.
  // [" Mention ", "mention", ""] gives a set with just "mention".
  return reasons.length > 0 ? new Set(reasons) : undefined;
}

const PUBLIC_API_HOST = 'api.github.com';
/** Names and addresses, with a port or without. */
const GH_HOSTNAME_RE = /^(?:[a-z\d](?:[a-z\d.-]*[a-z\d])?|\[[\da-f:.]+\])(?::\d{1,5})?$/i;
const KNOWN_NOTIFICATION_REASONS: ReadonlySet<string> = new Set([
  'approval_requested',
  'assign',
  'author',
  'ci_activity',
  'comment',
  'invitation',
  'manual',
  'member_feature_requested',
  'mention',
  'review_requested',
  'security_advisory_credit',
  'security_alert',
  'state_change',
  'subscribed',
  'team_mention',
]);
