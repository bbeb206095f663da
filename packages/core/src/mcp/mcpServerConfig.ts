import { isRecord } from '../utils/json/isRecord.ts';

/** One tool server, as settings, arguments, extensions and programs declare it. */
export interface MCPServerConfig {
  /** Program of a server that is spoken to over its standard streams. */
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  cwd?: string;
  /** Endpoint over server-sent events. */
  url?: string;
  /** Endpoint over streamable HTTP. */
  httpUrl?: string;
  headers?: Record<string, string>;
  /** Endpoint over a WebSocket. */
  tcp?: string;
  /** Limit of a request, in milliseconds. */
  timeout?: number;
  trust?: boolean;
  description?: string;
  /** Without a list all tools are taken, with an empty one none. */
  includeTools?: string[];
  excludeTools?: string[];
  extensionName?: string;
  oauth?: McpOAuthSettings;
  authProviderType?: McpAuthProviderType;
  targetAudience?: string;
  targetServiceAccount?: string;
  /** `sdk`: the program that drives the session hosts the server. */
  type?: string;
  discoveryTimeoutMs?: number;
  /** The settings scope that the entry came from. */
  scope?: string;
  /** The project has put it in the place of a server of the user's own. */
  replacesOwn?: boolean;
  /** The tools are there from the start instead of on demand. */
  alwaysLoadTools?: boolean;
  /** Comes from an agent plug-in, in whose folders its program must lie. */
  agentPluginV1?: boolean;
  /** `auto` asks a server on standard streams for the protocol version. */
  versionNegotiation?: string;
}

export type McpAuthProviderType =
  'dynamic_discovery' | 'google_credentials' | 'service_account_impersonation';

export interface McpOAuthSettings {
  enabled?: boolean;
  clientId?: string;
  clientSecret?: string;
  authorizationUrl?: string;
  tokenUrl?: string;
  scopes?: string[];
  audiences?: string[];
  redirectUri?: string;
  tokenParamName?: string;
  registrationUrl?: string;
}

/** Whether a value maps names to servers, each of which says how it is reached. */
export function validateMcpServerConfig(value: unknown): value is Record<string, MCPServerConfig> {
  return isRecord(value) && Object.values(value).every(isServer);
}

function isServer(value: unknown): boolean {
  if (!isRecord(value)) return false;
  const isReachable =
    value['type'] === 'sdk' || ENDPOINT_FIELDS.some(field => value[field] !== undefined);
  return (
    isReachable &&
    Object.entries(FIELD_CHECKS).every(
      ([field, check]) => value[field] === undefined || check(value[field]),
    )
  );
}

const ENDPOINT_FIELDS = ['httpUrl', 'url', 'tcp', 'command'] as const;

const isText = (value: unknown) => typeof value === 'string';
const isFlag = (value: unknown) => typeof value === 'boolean';
const isNumber = (value: unknown) => typeof value === 'number';
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText);
const isTextMap = (value: unknown) => isRecord(value) && Object.values(value).every(isText);

const FIELD_CHECKS: Record<keyof MCPServerConfig, (value: unknown) => boolean> = {
  command: isText,
  args: isTextList,
  env: isTextMap,
  cwd: isText,
  url: isText,
  httpUrl: isText,
  headers: isTextMap,
  tcp: isText,
  timeout: isNumber,
  trust: isFlag,
  description: isText,
  includeTools: isTextList,
  excludeTools: isTextList,
  extensionName: isText,
  oauth: isRecord,
  authProviderType: isText,
  targetAudience: isText,
  targetServiceAccount: isText,
  type: isText,
  discoveryTimeoutMs: isNumber,
  scope: isText,
  replacesOwn: isFlag,
  alwaysLoadTools: isFlag,
  agentPluginV1: isFlag,
  versionNegotiation: isText,
};

export function matchesAnyServerPattern(name: string, patterns: readonly string[]): boolean {
  return patterns.some(pattern => matchesServerPattern(name, pattern));
}

/** For the list that keeps servers out: `mail` also means a server that is called "Mail". */
export function isExcludedServer(name: string, excluded: readonly string[] = []): boolean {
  return matchesAnyServerPattern(
    name.toLowerCase(),
    excluded.map(pattern => pattern.toLowerCase()),
  );
}

/** `*` stands for any run of characters and `?` for one; the rest must be identical. */
export function matchesServerPattern(name: string, pattern: string): boolean {
  let nameAt = 0;
  let patternAt = 0;
  let afterStar = -1;
  let starTakesTo = 0;
  while (nameAt < name.length) {
    const wanted = pattern[patternAt];
    if (wanted === '*') {
      patternAt += 1;
      afterStar = patternAt;
      starTakesTo = nameAt;
    } else if (wanted === '?' || wanted === name[nameAt]) {
      nameAt += 1;
      patternAt += 1;
    } else if (afterStar >= 0) {
      // Let the last star take one character more and try again from there.
      starTakesTo += 1;
      nameAt = starTakesTo;
      patternAt = afterStar;
    } else {
      return false;
    }
  }
  while (pattern[patternAt] === '*') patternAt += 1;
  return patternAt === pattern.length;
}

/** For names that come from outside: they become part of the names of tools, and keys of records. */
export function isValidServerName(name: string): boolean {
  return /^[A-Za-z0-9_-]{1,256}$/.test(name) && !(name in Object.prototype);
}
