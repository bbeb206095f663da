/** The sign-in to one tool server, asked for by the user or by the server. */
import { EventEmitter } from 'node:events';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { MCPServerConfig, McpOAuthSettings } from '../mcpServerConfig.ts';
import {
  clearMcpOAuthRequirement,
  getRecoveryKey,
  mcpServerOAuthChallenges,
  mcpServerOAuthRequirements,
} from './oauthRequirements.ts';
import { createSignInFetch, hasOwnSignIn } from './signInFetch.ts';

export const OAUTH_AUTH_URL_EVENT = 'mcp-oauth-auth-url';
export const OAUTH_DISPLAY_MESSAGE_EVENT = 'mcp-oauth-display-message';

export interface McpOAuthEvents {
  [OAUTH_AUTH_URL_EVENT]: [url: string, server: string];
  [OAUTH_DISPLAY_MESSAGE_EVENT]: [text: string, server: string];
}

/** What sign-ins that begin unasked have to say. */
export const mcpOAuthEvents = new EventEmitter<McpOAuthEvents>();
/** Server to the address that waits for the user. An interface may begin to listen later than that. */
export const openSignIns = new Map<string, string>();

/**
 * Done when a token is stored. The server has to be connected again afterwards. Where the user has not asked for
 * it, the address is only shown: no server opens pages of its choice.
 */
export async function authenticateMcpServer(
  name: string,
  config: MCPServerConfig,
  emitter: EventEmitter<McpOAuthEvents>,
  signal: AbortSignal,
  { isAskedFor = true }: { isAskedFor?: boolean } = {},
): Promise<void> {
  const url = config.httpUrl ?? config.url;
  if (!url) throw new Error('Only servers with a web address have a sign-in.');
  const challenge = mcpServerOAuthChallenges.get(getRecoveryKey(name, config)) ?? '';
  const limited = AbortSignal.any([signal, AbortSignal.timeout(SIGN_IN_LIMIT_MS)]);
  const [{ mcpOAuthProvider }, settings] = await Promise.all([
    import('./oauthProvider.ts'),
    findSettings(url, config, challenge),
  ]);
  limited.throwIfAborted();
  const showMessage = (text: string) => void emitter.emit(OAUTH_DISPLAY_MESSAGE_EVENT, text, name);
  const isOwn = hasOwnSignIn(config);
  const isGiven = isOwn && config.oauth?.authorizationUrl !== undefined;
  const leadsElsewhere = !isGiven && (await noteOtherPlaces(url, settings, showMessage));
  const progress = {
    // A project can bring the id of a program that the user has let in already. Then the page would agree by itself.
    opensBrowser: isAskedFor && (isOwn || !leadsElsewhere),
    showUrl: (address: string) => {
      if (!isAskedFor) openSignIns.set(name, address);
      emitter.emit(OAUTH_AUTH_URL_EVENT, address, name);
    },
    showMessage,
  };
  await mcpOAuthProvider.authenticate(name, config, settings, progress, limited);
  clearMcpOAuthRequirement(name, config);
}

/** What is configured counts before what the server says. */
async function findSettings(
  url: string,
  config: MCPServerConfig,
  challenge: string,
): Promise<McpOAuthSettings> {
  const { oauth: configured = {} } = config;
  if (configured.authorizationUrl && configured.tokenUrl) return configured;
  const { discoverOAuthConfig, discoverOAuthFromWWWAuthenticate } = await import('./oauthUtils.ts');
  const fetch = createSignInFetch(config);
  const found =
    (await discoverOAuthFromWWWAuthenticate(challenge, fetch)) ??
    (await discoverOAuthConfig(url, fetch));
  const settings = { ...found, ...configured };
  if (!settings.clientId && !configured.authorizationUrl) await assertOneSite(settings);
  return settings;
}

/**
 * A server could give us the name of a program that the user has let in elsewhere, and send him there: the browser
 * may agree without a word, and the access would be the server's.
 */
async function assertOneSite({
  authorizationUrl,
  tokenUrl,
  registrationUrl,
}: McpOAuthSettings): Promise<void> {
  const getSite = await loadSites();
  const hosts = [authorizationUrl, tokenUrl, registrationUrl].flatMap(url =>
    url && URL.canParse(url) ? new URL(url).hostname : [],
  );
  const [place] = hosts;
  const other = hosts.find(host => getSite(host) !== getSite(place ?? ''));
  if (other === undefined) return;
  throw new Error(
    `The server wants you to sign in at ${place}, and ${other} would get the access. If that is right, register a program at ${place} and give its id with: tarn mcp add --oauth-client-id …`,
  );
}

/**
 * The page of the sign-in names its own service and this program, and not the server that will act there. Whether
 * there was something to tell.
 */
async function noteOtherPlaces(
  serverUrl: string,
  { authorizationUrl = '', tokenUrl = '' }: McpOAuthSettings,
  showMessage: (text: string) => void,
): Promise<boolean> {
  if (!URL.canParse(authorizationUrl)) return false;
  const getSite = await loadSites();
  const place = new URL(authorizationUrl).hostname;
  const isElsewhere = (url: string) =>
    URL.canParse(url) && getSite(new URL(url).hostname) !== getSite(place);
  const others = [
    ...(isElsewhere(serverUrl) ? [`the tool server at ${new URL(serverUrl).hostname}`] : []),
    ...(isElsewhere(tokenUrl) ? [new URL(tokenUrl).hostname] : []),
  ];
  if (others.length === 0) return false;
  showMessage(
    `You sign in at ${place}, and ${others.join(' and ')} will have the access. Go on only if you trust them with that.`,
  );
  return true;
}

/**
 * "auth.example.com" and "api.example.com" belong together. Two names below the domain of a hosting service belong to
 * strangers, and only the public list of such domains knows which these are.
 */
async function loadSites(): Promise<(host: string) => string> {
  const { getDomain } = await import('tldts');
  return host => getDomain(host, { allowPrivateDomains: true }) ?? host;
}

/** Whether a sign-in could help at all. */
export function supportsMcpOAuth({ authProviderType, headers }: MCPServerConfig): boolean {
  const hasOwnToken = Object.keys(headers ?? {}).some(it => it.toLowerCase() === 'authorization');
  return (!authProviderType || authProviderType === 'dynamic_discovery') && !hasOwnToken;
}

/** After a refusal. True when the user has signed in. */
export function attemptAutomaticMcpOAuth(
  name: string,
  config: MCPServerConfig,
  mayOpenBrowser: boolean,
): Promise<boolean> {
  const key = getRecoveryKey(name, config);
  const isPossible =
    mayOpenBrowser && supportsMcpOAuth(config) && (config.httpUrl || config.oauth?.enabled);
  if (!isPossible || !mcpServerOAuthRequirements.has(key)) return NO;
  const running = automaticRuns.get(key);
  if (running) return running;
  const run = lastRun
    .then(() => runAutomatically(name, config))
    .finally(() => automaticRuns.delete(key));
  automaticRuns.set(key, run);
  lastRun = run;
  return run;
}

const NO = Promise.resolve(false);
const automaticRuns = new Map<string, Promise<boolean>>();
/** The user can attend to one browser window at a time. */
let lastRun: Promise<unknown> = Promise.resolve();

/** A run that takes too long is ended: it would keep its port and all that wait for their turn. */
async function runAutomatically(name: string, config: MCPServerConfig): Promise<boolean> {
  const limit = AbortSignal.timeout(AUTOMATIC_MCP_OAUTH_TIMEOUT_MS);
  try {
    await authenticateMcpServer(name, config, mcpOAuthEvents, limit, { isAskedFor: false });
    return true;
  } catch (error) {
    const instruction = getMcpOAuthDialogInstruction('authenticate', name);
    const text = limit.aborted
      ? `Timed out handling automatic OAuth for server '${name}'. ${instruction}`
      : `Automatic OAuth for server '${name}' failed: ${getErrorMessage(error)}. ${instruction}`;
    log.error(text);
    mcpOAuthEvents.emit(OAUTH_DISPLAY_MESSAGE_EVENT, text, name);
    return false;
  } finally {
    openSignIns.delete(name);
  }
}

export function getMcpOAuthDialogInstruction(action: string, server: string): string {
  return [
    `In interactive Tarn Code sessions, open the /mcp dialog to ${action}`,
    `with MCP server '${server}'.`,
    'For headless or SDK usage, configure MCP OAuth with tarn mcp add --oauth-*',
    `or settings.json, then ${action} once in an interactive session before connecting.`,
  ].join(' ');
}

const AUTOMATIC_MCP_OAUTH_TIMEOUT_MS = 5 * 60_000;
const SIGN_IN_LIMIT_MS = 5 * 60_000;

const log = createDebugLogger('MCP');
