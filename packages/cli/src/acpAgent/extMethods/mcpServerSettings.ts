import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { mcpTransportOf } from '@tarn-code/core/mcp/mcpConfigKeys';
import {
  isValidServerName,
  type MCPServerConfig,
  validateMcpServerConfig,
} from '@tarn-code/core/mcp/mcpServerConfig';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import {
  isSameOrigin,
  redactRecord,
  restoreAddress,
  restoreArguments,
  restoreSecretRecord,
} from '../../config/mcpServers/redactedSecrets.ts';
import { redactArguments } from '../../text/redactedArguments.ts';
import { invalidParams } from '../requestErrors.ts';
import type { ExtHandlers } from './extHandler.ts';
import { readChoice, readPositiveNumber, readRecord, readRequiredString } from './requestFields.ts';
import { openSettings, readScope, readSources, SCOPES, type ScopeName } from './settingsScopes.ts';

export const MCP_SERVER_SETTINGS_HANDLERS: ExtHandlers = {
  [SETTINGS_EXT_METHODS.mcpServersList]: async (_agent, params) => ({
    servers: readSources(openSettings(params)).flatMap(({ scope, source }) =>
      readMcpServers(source, scope),
    ),
  }),
  async [SETTINGS_EXT_METHODS.mcpServersWrite](_agent, params) {
    const settings = openSettings(params);
    const scope = readScope(params, settings);
    const name = readRequiredString(params['name'], 'name');
    const servers = readServers(settings.forScope(SCOPES[scope]).originalSettings);
    // A server that is there already may have a name that a new one can't have.
    if (!Object.hasOwn(servers, name) && !isValidServerName(name)) {
      throw invalidParams('The name of a server has letters, digits, underscores and hyphens only');
    }
    const stored = Object.hasOwn(servers, name) ? servers[name] : undefined;
    const server = toStoredMcpServerConfig(readRecord(params['server'], 'server'), stored);
    if (!validateMcpServerConfig({ [name]: server })) {
      throw invalidParams(`The server "${name}" has a member of the wrong type, or no address`);
    }
    const path = ['mcpServers', name];
    settings.changeEntry({ scope: SCOPES[scope], path, change: () => server });
    return { name, scope, server: describeServer(server) };
  },
  async [SETTINGS_EXT_METHODS.mcpServersRemove](_agent, params) {
    const settings = openSettings(params);
    const scope = readScope(params, settings);
    const name = readRequiredString(params['name'], 'name');
    const servers = readServers(settings.forScope(SCOPES[scope]).originalSettings);
    const isThere = Object.hasOwn(servers, name);
    if (isThere) {
      const path = ['mcpServers', name];
      settings.changeEntry({ scope: SCOPES[scope], path, change: () => undefined });
    }
    return { removed: isThere };
  },
};

function readServers({ mcpServers }: { mcpServers?: unknown }): Record<string, unknown> {
  return isRecord(mcpServers) ? mcpServers : {};
}

/** A server that can't be read must not hide the others. */
export function readMcpServers(source: { mcpServers?: unknown }, scope: ScopeName): object[] {
  return Object.entries(readServers(source)).flatMap(([name, server]) => {
    if (isRecord(server) && validateMcpServerConfig({ [name]: server })) {
      return { name, scope, server: describeServer(server) };
    }
    logger.warn(`Skipping malformed MCP server config [${scope}:${name}]:`, typeof server);
    return [];
  });
}

/** What the form of a client shows, and where the settings have it. */
const ADDRESS_FIELDS = { stdio: undefined, http: 'httpUrl', sse: 'url', websocket: 'tcp' } as const;
const TRANSPORTS = ['stdio', 'http', 'sse', 'websocket'] as const;

const COMMON_FIELDS = [
  ...(['timeout', 'versionNegotiation', 'trust', 'description'] as const),
  ...(['includeTools', 'excludeTools'] as const),
];
const SIGN_IN_FIELDS = ['oauth', 'authProviderType', 'targetAudience', 'targetServiceAccount'];
const PROGRAM_FIELDS = ['command', 'args', 'cwd'] as const;

function describeServer(server: MCPServerConfig): object {
  const transport = mcpTransportOf(server);
  const take = (names: ReadonlyArray<keyof MCPServerConfig>) =>
    Object.fromEntries(
      names.flatMap(name => (server[name] === undefined ? [] : [[name, server[name]]])),
    );
  const { env, headers } = server;
  const address = server.httpUrl ?? server.url ?? server.tcp;
  return {
    transport,
    ...take(COMMON_FIELDS),
    ...(transport === 'stdio'
      ? {
          ...take(PROGRAM_FIELDS),
          ...(server.args && { args: redactArguments(server.args) }),
          ...(env && { env: redactRecord(env) }),
        }
      : {
          ...(address && { [getAddressName(transport)]: redactUrlCredentials(address) }),
          ...(headers && { headers: redactRecord(headers) }),
        }),
  };
}

function getAddressName(transport: string): 'httpUrl' | 'url' {
  return transport === 'http' ? 'httpUrl' : 'url';
}

/**
 * Lays what the client says over what is stored: a server has more than a form can show, such as its
 * sign-in. Only what belongs to a transport that was left goes.
 */
export function toStoredMcpServerConfig(
  given: Readonly<Record<string, unknown>>,
  before: unknown = {},
): Record<string, unknown> {
  const transport = readChoice(given['transport'], 'server.transport', TRANSPORTS);
  const stored = isRecord(before) ? before : {};
  const isProgram = transport === 'stdio';
  const addressField = ADDRESS_FIELDS[transport];
  const shown: readonly string[] = [
    ...COMMON_FIELDS,
    ...PROGRAM_FIELDS,
    'env',
    'httpUrl',
    'url',
    'tcp',
    'headers',
    'type',
  ];
  const take = (names: readonly string[]) =>
    names.flatMap(name => (isAbsent(fields[name]) ? [] : [[name, fields[name]]]));
  const address = given[getAddressName(transport)];
  const secrets = isProgram ? 'env' : 'headers';
  const texts = readTexts(given[secrets]);
  const isKnownPlace = isProgram
    ? given['command'] === stored['command']
    : isSameOrigin(address, stored['httpUrl'] ?? stored['url'] ?? stored['tcp']);
  const fields: Record<string, unknown> = {
    ...given,
    timeout: readPositiveNumber(given['timeout'], 'server.timeout'),
    args: isTextList(given['args'])
      ? restoreArguments(
          given['args'],
          isKnownPlace ? readTextList(stored['args']) : [],
          invalidParams,
        )
      : given['args'],
  };
  // A way to sign in gives its tokens to whatever server stands beside it.
  const isSignedIn = !isProgram && isKnownPlace;
  const kept = Object.entries(stored).filter(
    ([key]) => !shown.includes(key) && (isSignedIn || !SIGN_IN_FIELDS.includes(key)),
  );
  const record =
    texts && restoreSecretRecord(texts, isKnownPlace ? readRecordOf(stored[secrets]) : {});
  return Object.fromEntries([
    ...kept,
    ...take(COMMON_FIELDS),
    ...(isProgram ? take(PROGRAM_FIELDS) : []),
    ...(addressField && typeof address === 'string'
      ? [[addressField, restoreAddress(address, stored[addressField])]]
      : []),
    ...(record ? [[secrets, record]] : []),
  ]);
}

function isAbsent(value: unknown): boolean {
  return value === undefined || value === null;
}

function readTexts(value: unknown): Record<string, string> | undefined {
  if (isAbsent(value)) return undefined;
  const record = readRecord(value, 'server');
  const isValid = Object.values(record).every(each => typeof each === 'string');
  if (!isValid) throw invalidParams('Variables and headers of a server are texts');
  return record as Record<string, string>;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(each => typeof each === 'string');
}

function readTextList(value: unknown): string[] {
  return isTextList(value) ? value : [];
}

function readRecordOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

const logger = createDebugLogger('ACP');
