/** Finds out where the users of a tool server sign in. Nothing here fails: what is not found is missing. */
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import type { McpOAuthSettings } from '../mcpServerConfig.ts';
import type { SignInFetch } from './signInFetch.ts';

/**
 * Parsed JSON whose members are unchecked; readText and readTexts look at the type of each before
 * it is used.
 */
type Metadata = Record<string, unknown>;

export function buildWellKnownUrls(
  serverUrl: string,
  usePathSuffix = false,
): { protectedResource: string; authorizationServer: string } {
  const { origin, pathname } = new URL(serverUrl);
  const suffix = usePathSuffix ? pathname.replace(/\/$/, '') : '';
  return {
    protectedResource: `${origin}/.well-known/oauth-protected-resource${suffix}`,
    authorizationServer: `${origin}/.well-known/oauth-authorization-server${suffix}`,
  };
}

export function fetchProtectedResourceMetadata(
  url: string,
  fetch: SignInFetch,
): Promise<Metadata | null> {
  return fetchMetadata(url, 'protected resource', fetch);
}

export function fetchAuthorizationServerMetadata(
  url: string,
  fetch: SignInFetch,
): Promise<Metadata | null> {
  return fetchMetadata(url, 'authorization server', fetch);
}

async function fetchMetadata(
  url: string,
  kind: string,
  fetch: SignInFetch,
): Promise<Metadata | null> {
  // Reading the body is covered as well, so a connection that breaks off halfway ends in null. So
  // do a bad status and JSON that is no object, and callers simply try the next address.
  try {
    // The limit holds for each address by itself; a search through several can take a multiple of
    // it.
    const response = await fetch(url, { signal: AbortSignal.timeout(METADATA_LIMIT_MS) });
    const metadata = response.ok ? parseJson(await response.text()) : undefined;
    return isRecord(metadata) ? metadata : null;
  } catch (error) {
    log.debug(`Failed to fetch ${kind} metadata from ${url}: ${getErrorMessage(error)}`);
    return null;
  }
}

/** From the answer with which a server has refused a request. */
export async function discoverOAuthFromWWWAuthenticate(
  challenge: string,
  fetch: SignInFetch,
): Promise<McpOAuthSettings | null> {
  const url = parseResourceMetadataUrl(challenge);
  // The address comes from the server's text and may be no URL at all, which counts as not found.
  const resource =
    url && URL.canParse(url) ? await fetchProtectedResourceMetadata(url, fetch) : null;
  return resource && discoverFromResource(resource, fetch);
}

/** From the usual addresses, for servers whose refusals say nothing. */
export async function discoverOAuthConfig(
  serverUrl: string,
  fetch: SignInFetch,
): Promise<McpOAuthSettings | null> {
  // The address with the path comes first, since one host can carry several tool servers with
  // different sign-ins.
  const places = [true, false].map(usePathSuffix => buildWellKnownUrls(serverUrl, usePathSuffix));
  // These documents can point to a sign-in on another host, so all of them are tried before the
  // loop below, which takes the tool server's own host for the place to sign in.
  for (const { protectedResource } of places) {
    const resource = await fetchProtectedResourceMetadata(protectedResource, fetch);
    const found = resource && (await discoverFromResource(resource, fetch));
    if (found) return found;
  }
  for (const { authorizationServer } of places) {
    const metadata = await fetchAuthorizationServerMetadata(authorizationServer, fetch);
    const found = metadata && toOAuthSettings(metadata);
    if (found) return found;
  }
  return null;
}

async function discoverFromResource(
  resource: Metadata,
  fetch: SignInFetch,
): Promise<McpOAuthSettings | null> {
  const servers = resource['authorization_servers'];
  // Only the first server named is tried.
  const issuer: unknown = Array.isArray(servers) ? servers[0] : undefined;
  if (typeof issuer !== 'string') return null;
  const settings = await discoverAuthorizationServer(issuer, fetch);
  const scopes = readTexts(resource, 'scopes_supported');
  // The scopes of the resource replace those of the authorization server, which may serve other
  // resources, too. An empty list replaces nothing.
  return settings && (scopes.length > 0 ? { ...settings, scopes } : settings);
}

/** Issuers with a path put the well-known part before it, after it, or speak OpenID. */
export async function discoverAuthorizationServer(
  issuer: string,
  fetch: SignInFetch,
): Promise<McpOAuthSettings | null> {
  if (!URL.canParse(issuer)) return null;
  const base = issuer.replace(/\/$/, '');
  const { origin, pathname } = new URL(base);
  const path = pathname.replace(/\/$/, '');
  const urls = new Set([
    buildWellKnownUrls(base, true).authorizationServer,
    `${origin}/.well-known/openid-configuration${path}`,
    `${base}/.well-known/openid-configuration`,
  ]);
  for (const url of urls) {
    const metadata = await fetchAuthorizationServerMetadata(url, fetch);
    const settings = metadata && toOAuthSettings(metadata);
    if (settings) return settings;
  }
  return null;
}

function toOAuthSettings(metadata: Metadata): McpOAuthSettings | null {
  const authorizationUrl = readText(metadata, 'authorization_endpoint');
  const tokenUrl = readText(metadata, 'token_endpoint');
  // Half an answer counts as none, so that the search goes on. A missing registration address is
  // fine, as long as a client id is configured.
  if (!authorizationUrl || !tokenUrl) return null;
  const registrationUrl = readText(metadata, 'registration_endpoint');
  return {
    authorizationUrl,
    tokenUrl,
    scopes: readTexts(metadata, 'scopes_supported'),
    ...(registrationUrl ? { registrationUrl } : {}),
  };
}

function readTexts(metadata: Metadata, member: string): string[] {
  const value = metadata[member];
  return Array.isArray(value) ? value.filter(it => typeof it === 'string') : [];
}

/** The address for which a token is meant, always written in the same way. */
export function buildResourceParameter(endpoint: string): string {
  const { protocol, host, pathname } = new URL(endpoint);
  return `${protocol}//${host}${pathname.replace(/\/$/, '')}`;
}

/** Of several, the first one counts. */
export function parseResourceMetadataUrl(challenge: string): string | undefined {
  return splitAuthParams(challenge)
    .map(parseResourceMetadataParam)
    .find(url => url !== undefined);
}

/** Cuts at the commas that are not part of a value. */
export function splitAuthParams(challenge: string): string[] {
  const pieces: string[] = [];
  let piece = '';
  // The quotation mark that is open at the moment, or empty outside of a value.
  let quote = '';
  for (let index = 0; index < challenge.length; index++) {
    const character = challenge.charAt(index);
    if (character === ',' && !quote) {
      pieces.push(piece.trim());
      piece = '';
      continue;
    }
    if (quote && character === '\\') {
      // The backslash is added here and the character after it at the end of the loop, unexamined,
      // so an escaped quote does not close the value.
      piece += character;
      index += 1;
    } else if (quote === character) {
      quote = '';
    } else if (!quote && /["']/.test(character) && piece.trimEnd().endsWith('=')) {
      // A quote opens a value only after "=". The apostrophe in realm=Bob's therefore does not
      // hide the commas behind it.
      quote = character;
    }
    piece += challenge.charAt(index);
  }
  return [...pieces, piece.trim()];
}

function parseResourceMetadataParam(piece: string): string | undefined {
  // The first parameter shares its piece with the scheme, hence the optional Bearer. The value has
  // to end with the quote it began with, and nothing may follow.
  const value = /^(?:Bearer\s+)?resource_metadata\s*=\s*(["'])((?:\\.|(?!\1)[^\\])+)\1\s*$/is.exec(
    piece.trim(),
  )?.[2];
  return value?.replace(/\\(.)/gs, '$1');
}

/** From the text of an error that repeats the answer of the server. */
export function extractWWWAuthenticateHeader(text: string): string | null {
  // The first pattern takes a plain header line up to its end. With a quoted name, a quote stands
  // before the colon and it fails, so the other two read JSON and single-quoted objects. Escapes
  // within those stay as they are.
  const found =
    /www-authenticate:\s*([^\r\n]*)/i.exec(text) ??
    /"www-authenticate"\s*:\s*"((?:\\.|[^"\\])*)"/i.exec(text) ??
    /'www-authenticate'\s*:\s*'((?:\\.|[^'\\])*)'/i.exec(text);
  return found?.[1]?.trim() ?? null;
}

/** Seconds that a token lasts. Servers write them as a number or as a text. */
export function parseExpiresIn(value: unknown): number | undefined {
  if (value === undefined || value === null) return undefined;
  // The digits are checked first, because Number alone would also accept "1e3" or a blank text.
  const seconds = typeof value === 'string' && /^\d+$/.test(value.trim()) ? Number(value) : value;
  // Zero is allowed and gives a token that has run out at once.
  if (typeof seconds === 'number' && Number.isSafeInteger(seconds) && seconds >= 0) return seconds;
  throw new Error(`Invalid expires_in value: ${value}`);
}

const METADATA_LIMIT_MS = 10_000;
const log = createDebugLogger('MCP');
