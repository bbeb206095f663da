/*
 * Adds a tool server to the user's or the workspace's settings, or replaces the one of the same
 * name. buildMcpServer turns the parsed arguments into a server entry and validates it;
 * addMcpServer then checks the scope, writes the entry and says what happened. Since building and
 * checking come first, a bad argument leaves the settings as they were.
 */
import {
  type MCPServerConfig,
  type McpOAuthSettings,
  validateMcpServerConfig,
} from '@tarn-code/core/mcp/mcpServerConfig';
import { readText } from '@tarn-code/core/utils/json/members';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { loadCommandSettings } from '../commandSettings.ts';
import { failCommand, readScope, writeServer } from './settingsServers.ts';

type Arguments = Readonly<Record<string, unknown>>;

export async function addMcpServer(args: Arguments): Promise<void> {
  try {
    const name = String(args['name']);
    const server = buildMcpServer(args);
    const scope = readScope(String(args['scope']));
    // Refused instead of dropped silently, so that nobody believes a workspace server to be
    // trusted when it is not.
    if (server.trust && scope === 'Workspace') {
      throw new Error(
        '--trust only counts in your own settings. Leave it out, or use --scope user.',
      );
    }
    const settings = loadCommandSettings();
    const servers = settings.forScope(scope).originalSettings.mcpServers ?? {};
    // Has to be read before writeServer, after which the name would be there in either case.
    // Object.hasOwn keeps a name such as `toString` from counting as a server that exists.
    const isReplaced = Object.hasOwn(servers, name);
    writeServer(settings, scope, name, server);
    const label = String(args['scope']);
    writeStdoutLine(
      isReplaced
        ? `Server "${name}" updated in ${label} settings.`
        : `Server "${name}" added to ${label} settings.`,
    );
    if (scope === 'Workspace') {
      writeStdoutLine(`Everybody approves it once before it starts: tarn mcp approve ${name}`);
    }
  } catch (error) {
    failCommand(error);
  }
}

export function buildMcpServer(args: Arguments): MCPServerConfig {
  const afterDashes = Array.isArray(args['--']) ? args['--'].map(String) : [];
  // Joins the three places where words can stand into one list: `npx`, then `-y`, then `pkg` after
  // the dashes give the target `npx` and the rest `-y pkg`.
  const [target, ...rest] = [args['commandOrUrl'] ?? [], args['args'] ?? [], afterDashes]
    .flat()
    .map(String);
  if (!target) throw new Error('Give the command of the server, or its address.');
  // A transport given by the user wins over the guess from the target.
  const transport = readText(args, 'transport') ?? guessTransport(target);
  const oauth = readOAuth(args);
  const includeTools = readList(args, 'include-tools');
  const excludeTools = readList(args, 'exclude-tools');
  // Spreading false or undefined adds nothing, so options that were not given leave no member in
  // the settings. Environment variables belong to a command, headers to an address.
  const server: MCPServerConfig = {
    ...(transport === 'stdio'
      ? { command: target, ...(rest.length > 0 && { args: rest }), ...readPairs(args, 'env', '=') }
      : { [ADDRESS_MEMBERS[transport] ?? '']: target, ...readPairs(args, 'header', ':') }),
    ...(typeof args['timeout'] === 'number' && { timeout: args['timeout'] }),
    ...(args['trust'] === true && { trust: true }),
    ...(args['description'] !== undefined && { description: String(args['description']) }),
    ...(includeTools && { includeTools }),
    ...(excludeTools && { excludeTools }),
    ...(oauth && { oauth }),
  };
  // Checked for addresses only, because the target of a stdio server is a command and need not
  // parse as a URL.
  if (transport !== 'stdio' && !URL.canParse(target)) {
    throw new Error(`"${target}" is no address of a server.`);
  }
  if (!validateMcpServerConfig({ server })) throw new Error('A value has the wrong form.');
  return server;
}

/**
 * The transport decides which member holds the address, so the entry needs no member of its own
 * for the transport.
 */
const ADDRESS_MEMBERS: Readonly<Record<string, keyof MCPServerConfig>> = {
  http: 'httpUrl',
  sse: 'url',
  websocket: 'tcp',
};

/**
 * An http or https address is guessed as `http`, never as `sse`, which has to be asked for with
 * the transport option. A target without one of these beginnings is taken as a command.
 */
function guessTransport(target: string): string {
  if (/^https?:\/\//i.test(target)) return 'http';
  return /^wss?:\/\//i.test(target) ? 'websocket' : 'stdio';
}

function readPairs(args: Arguments, option: 'env' | 'header', separator: string) {
  const given = [args[option] ?? []].flat().map(String);
  if (given.length === 0) return {};
  const pairs = given.map(text => {
    // Splits at the first separator only: `KEY=a=b` gives the name `KEY` and the value `a=b`.
    const end = text.indexOf(separator);
    // Covers both a missing separator, where the index is -1, and an empty name, where it is 0.
    if (end <= 0) throw new Error(`--${option} needs NAME${separator}value, not "${text}".`);
    const value = text.slice(end + 1);
    // `Accept: text/plain` loses the space after the colon, while the value of an environment
    // variable keeps its spaces. When a name is given twice, the last value stays.
    return [text.slice(0, end).trim(), option === 'header' ? value.trim() : value];
  });
  return { [option === 'env' ? 'env' : 'headers']: Object.fromEntries(pairs) };
}

/**
 * One OAuth option is enough to switch OAuth on; without any, the result is undefined and the
 * server gets no oauth member.
 */
function readOAuth(args: Arguments): McpOAuthSettings | undefined {
  const members = OAUTH_OPTIONS.flatMap(([option, member, isList]) => {
    const value = isList ? readList(args, option) : readText(args, option);
    return value === undefined ? [] : [[member, value]];
  });
  return members.length > 0 ? { enabled: true, ...Object.fromEntries(members) } : undefined;
}

/**
 * Pairs each option with its member in the settings. A third element of true marks an option whose
 * value is a comma-separated list.
 */
const OAUTH_OPTIONS: ReadonlyArray<
  readonly [option: string, member: keyof McpOAuthSettings, isList?: true]
> = [
  ['oauth-client-id', 'clientId'],
  ['oauth-client-secret', 'clientSecret'],
  ['oauth-scopes', 'scopes', true],
  ['oauth-audiences', 'audiences', true],
  ['oauth-authorization-url', 'authorizationUrl'],
  ['oauth-token-url', 'tokenUrl'],
  ['oauth-redirect-uri', 'redirectUri'],
  ['oauth-token-param-name', 'tokenParamName'],
  ['oauth-registration-url', 'registrationUrl'],
];

function readList(args: Arguments, option: string): string[] | undefined {
  const words = readText(args, option)
    ?.split(',')
    .map(word => word.trim());
  // Drops empty words, so `a, b,,c` gives three. A lone comma gives an empty list, which still
  // counts as given, unlike undefined.
  return words?.filter(Boolean);
}
