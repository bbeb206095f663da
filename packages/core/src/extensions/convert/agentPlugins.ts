/** Packages in the Agent Plugins format. What they declare is checked to the letter. */
import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import type { MCPServerConfig } from '../../mcp/mcpServerConfig.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { realpathNearestExistingAsync } from '../../utils/paths/symlinks.ts';
import { parseYaml, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent } from '../../utils/text/sanitizeText.ts';
import {
  resolveContainedExistingPath,
  resolveContainedPotentialPath,
} from '../install/containedPaths.ts';
import { recursivelyHydrateStrings } from '../manifest.ts';

export const AGENT_PLUGIN_MANIFEST = '.agent-plugin/plugin.json';
const SCHEMA_PREFIX = 'urn:agent-plugins:';
const SCHEMA = `${SCHEMA_PREFIX}v1`;
const MCP_SCHEMA = `${SCHEMA_PREFIX}v1:mcp`;

type Members = Record<string, unknown>;

/**
 * `unsupported` means the format is recognised but not this version of it, as with
 * `urn:agent-plugins:v2`. `unrelated` leaves the package to be treated as something else.
 */
export type SchemaStatus = 'supported' | 'unsupported' | 'unrelated';

/**
 * Decides from the `$schema` of the manifest alone and does not validate the rest. `supported` is
 * therefore no promise that `convertAgentPlugin` will succeed.
 */
export async function getAgentPluginSchemaStatus(pluginRoot: string): Promise<SchemaStatus> {
  let file: string;
  try {
    file = await resolveContainedExistingPath(
      pluginRoot,
      path.join(pluginRoot, AGENT_PLUGIN_MANIFEST),
    );
  } catch (error) {
    // One that lies elsewhere is refused when it is read, with the reason.
    return hasErrorCode(error, 'ENOENT', 'ENOTDIR') ? 'unrelated' : 'supported';
  }
  if (!(await stat(file)).isFile()) return 'unrelated';
  const manifest = parseJson(await readFile(file, 'utf8').catch(() => ''));
  const schema = isRecord(manifest) ? manifest['$schema'] : undefined;
  // A missing schema, one that is not a string and one with a foreign prefix all count as another
  // format, not as an error.
  if (typeof schema !== 'string' || !schema.startsWith(SCHEMA_PREFIX)) return 'unrelated';
  return schema === SCHEMA ? 'supported' : 'unsupported';
}

/** Gives the manifest of the extension. Its servers are read whenever it is loaded. */
export async function convertAgentPlugin(pluginRoot: string): Promise<Members> {
  const file = await resolveContainedExistingPath(
    pluginRoot,
    path.join(pluginRoot, AGENT_PLUGIN_MANIFEST),
  );
  // Unlike the status check, this lets a syntax error through to the caller.
  const manifest: unknown = JSON.parse(readRegularText(file));
  if (!isRecord(manifest)) throw new Error('Agent Plugins manifest must be an object.');
  validateAuthor(manifest['author']);
  // The result is dropped. The call is there so that a faulty `mcp.json` fails the conversion and
  // not a later load, which is why the plug-in's root can serve as the data folder too.
  await loadAgentPluginServers(pluginRoot, pluginRoot);
  // Only these four members go on, and one that is absent stays absent instead of becoming
  // undefined. The author is checked above but not passed on.
  return Object.fromEntries(
    ['name', 'version', 'description', 'displayName']
      .filter(member => manifest[member] !== undefined)
      .map(member => [member, manifest[member]]),
  );
}

/**
 * All three fields are optional, so an empty object passes, while any other field fails.
 */
function validateAuthor(author: unknown): void {
  if (author === undefined) return;
  if (!isRecord(author)) throw new Error('Agent Plugins manifest "author" must be an object.');
  for (const [field, value] of Object.entries(author)) {
    if (!['name', 'email', 'url'].includes(field)) {
      throw new Error(`Unknown Agent Plugins author field "${field}".`);
    }
    if (typeof value !== 'string') {
      throw new Error(`Agent Plugins author field "${field}" must be a string.`);
    }
  }
}

/** Of `mcp.json`. A plug-in may do without. */
export async function loadAgentPluginServers(
  pluginRoot: string,
  pluginDataRoot: string,
): Promise<Record<string, MCPServerConfig>> {
  const file = path.join(pluginRoot, 'mcp.json');
  if (!existsSync(file)) return {};
  // The path is resolved against the plug-in's root before reading, so the text comes from the
  // resolved file and not from the joined name.
  const value: unknown = JSON.parse(
    readRegularText(await resolveContainedExistingPath(pluginRoot, file)),
  );
  const servers: Array<[string, MCPServerConfig]> = [];
  for (const [name, entry] of Object.entries(validateMcpFile(value))) {
    // Servers are handled in turn, and the first faulty one fails the whole file. No partial list
    // is returned.
    servers.push([name, await normalizeServer(entry, pluginRoot, pluginDataRoot)]);
  }
  return Object.fromEntries(servers);
}

/**
 * Checks the outer shape only. The entries it returns are still unchecked, and `normalizeServer`
 * has to see each of them.
 */
function validateMcpFile(value: unknown): Members {
  if (!isRecord(value)) throw new Error('Agent Plugins mcp.json must contain an object.');
  const unknown = Object.keys(value).find(it => it !== '$schema' && it !== 'mcpServers');
  if (unknown !== undefined) throw new Error(`Unknown Agent Plugins MCP field "${unknown}".`);
  const { $schema: schema, mcpServers } = value;
  // The schema is required: a file without `$schema` fails here with "undefined" in the message.
  if (schema !== MCP_SCHEMA) throw new Error(`Unsupported Agent Plugins MCP schema "${schema}".`);
  if (isRecord(mcpServers)) return mcpServers;
  throw new Error('Agent Plugins mcpServers must be an object.');
}

/**
 * The transport is settled first, because each one has its own list of allowed fields. For stdio
 * the fields are then checked for type, and paths are resolved last, so a malformed entry fails
 * before the disk is consulted.
 */
export async function normalizeServer(
  entry: unknown,
  pluginRoot: string,
  pluginDataRoot: string,
): Promise<MCPServerConfig> {
  const type = isRecord(entry) ? entry['type'] : undefined;
  if (!isRecord(entry) || typeof type !== 'string') {
    throw new Error('MCP server must be an object with a string type.');
  }
  if (type === 'streamable-http') return normalizeHttpServer(entry);
  if (type === 'sse') throw new Error('Legacy SSE transport is not supported.');
  if (type !== 'stdio') throw new Error(`Unsupported MCP transport "${type}".`);

  assertMembers(entry, 'Stdio', ['type', 'command', 'args', 'env', 'cwd']);
  // The defaults apply only to members that are absent. An explicit `null` for `args` keeps its
  // value and is refused below.
  const { command, args = [], env = {}, cwd } = entry;
  if (typeof command !== 'string' || !command) throw new Error('Stdio command must be a string.');
  if (!isTextList(args)) throw new Error('Stdio args must be a list of strings.');
  if (!isTextMap(env)) throw new Error('Stdio env must be an object of strings.');
  if (cwd !== undefined && typeof cwd !== 'string') throw new Error('Stdio cwd must be a string.');
  const roots = { PLUGIN_ROOT: pluginRoot, PLUGIN_DATA: pluginDataRoot };
  // The two roots are spread last in `env`, so an entry cannot replace `PLUGIN_ROOT` or
  // `PLUGIN_DATA` with a value of its own. Placeholders are filled in `args` and `env` but not in
  // `command`: `${PLUGIN_ROOT}/bin/run` contains a slash without starting with `./` and is
  // refused.
  return {
    command: await normalizeCommand(command, pluginRoot),
    args: recursivelyHydrateStrings(args, roots),
    env: { ...recursivelyHydrateStrings(env, roots), ...roots },
    ...(cwd !== undefined && { cwd: await normalizeCwd(cwd, pluginRoot, pluginDataRoot) }),
    agentPluginV1: true,
  };
}

/** A bare name is looked for where programs lie. Everything else is the plug-in's own. */
async function normalizeCommand(command: string, pluginRoot: string): Promise<string> {
  // Any slash, backslash or drive letter makes it a path. `node` is returned unchanged, while
  // `C:tool` goes on to the next check and fails.
  if (!/[/\\]|^[A-Za-z]:/.test(command)) return command;
  if (!command.startsWith('./') || command.includes('\\')) {
    throw new Error('Stdio command must be a bare executable name or a contained ./ path.');
  }
  // `./bin/run` becomes `bin/run` below the root. Something like `./../run` gets this far too, so
  // staying inside depends on this call.
  return resolveContainedPotentialPath(pluginRoot, path.join(pluginRoot, command.slice(2)));
}

async function normalizeCwd(
  cwd: string,
  pluginRoot: string,
  pluginDataRoot: string,
): Promise<string> {
  if (cwd.includes('\\')) throw new Error('Stdio cwd must use portable forward-slash paths.');
  // The start must be followed by a slash or by nothing. `./srv` gives `.` and `/srv`, and a lone
  // `.` gives the root itself, whereas `..`, `.srv` and `srv` do not match and leave `start`
  // undefined.
  const [, start, rest = ''] = /^(\.|\$\{PLUGIN_ROOT\}|\$\{PLUGIN_DATA\})(\/.*)?$/s.exec(cwd) ?? [];
  if (start === undefined) {
    throw new Error('Stdio cwd must be a contained ./, ${PLUGIN_ROOT}, or ${PLUGIN_DATA} path.');
  }
  // Root and folder are both resolved before they are compared. If only one were, a link in the
  // path to the root would make a folder inside it look as if it lay outside.
  const root = await realpathNearestExistingAsync(
    start === '${PLUGIN_DATA}' ? pluginDataRoot : pluginRoot,
  );
  // The join folds `..` away, so `${PLUGIN_DATA}/../x` becomes a neighbour of the data folder and
  // fails the check below.
  const folder = await realpathNearestExistingAsync(path.join(root, rest));
  if (isWithinRoot(folder, root)) return folder;
  throw new Error('Expanded stdio cwd escapes its allowed root.');
}

function normalizeHttpServer(entry: Members): MCPServerConfig {
  assertMembers(entry, 'Streamable HTTP', ['type', 'url', 'headers']);
  const { url, headers: given = {} } = entry;
  if (typeof url !== 'string' || !url) {
    throw new Error('Streamable HTTP url must be a non-empty string.');
  }
  validateHttpUrl(url);
  if (!isRecord(given)) throw new Error('Streamable HTTP headers must be an object.');
  const headers = normalizeHeaders(given);
  // Counted after the filtering, so an entry that gives nothing but `Accept` ends up without a
  // `headers` member.
  const hasHeaders = Object.keys(headers).length > 0;
  return { httpUrl: url, ...(hasHeaders && { headers }), agentPluginV1: true };
}

/**
 * Returns nothing and throws on the first broken rule. The caller keeps the text as it was
 * written, not the parsed form.
 */
export function validateHttpUrl(text: string): void {
  let url: URL;
  try {
    url = new URL(text);
  } catch (error) {
    throw new Error(`Invalid Streamable HTTP url: ${getErrorMessage(error)}`);
  }
  if (!/^https?:$/.test(url.protocol) || !url.hostname) {
    throw new Error('Streamable HTTP url must be absolute HTTP or HTTPS.');
  }
  if (url.username || url.password || url.hash) {
    throw new Error('Streamable HTTP url must not contain user information or a fragment.');
  }
  // Plain HTTP is accepted only where the traffic stays on the same machine, so `localhost` passes
  // and a public host needs HTTPS.
  if (url.protocol === 'http:' && !isLoopbackHost(url.hostname)) {
    throw new Error('Non-loopback Streamable HTTP endpoints must use HTTPS.');
  }
}

function isLoopbackHost(host: string): boolean {
  // `URL` reports an IPv6 host in square brackets, which have to go before the comparison.
  const name = host.replace(/^\[|\]$/g, '').toLowerCase();
  if (name === 'localhost' || name === '::1') return true;
  // All four parts must be numbers below 256. A host name that merely begins with `127.` is
  // therefore not taken for a loopback address.
  const parts = name.split('.');
  return (
    parts.length === 4 && parts[0] === '127' && parts.every(it => /^\d+$/.test(it) && +it < 256)
  );
}

/**
 * Every header is checked in full before the client's own ones are dropped, so a broken `Host`
 * value fails instead of vanishing.
 */
export function normalizeHeaders(headers: Members): Record<string, string> {
  const seen = new Set<string>();
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(headers)) {
    const lower = name.toLowerCase();
    if (typeof value !== 'string') {
      throw new Error(`HTTP header "${name}" must have a string value.`);
    }
    // Header names ignore case, so `X-Key` and `x-key` would be the same header with two values.
    if (seen.has(lower)) throw new Error(`Duplicate case-insensitive HTTP header "${name}".`);
    seen.add(lower);
    if (!/^[\w!#$%&'*+.^`|~-]+$/.test(name)) throw new Error(`Invalid HTTP header name "${name}".`);
    // A tab, `\x09`, is left out of the range and stays allowed. Line breaks are refused, as they
    // would end the header early.
    if (/[\x00-\x08\x0a-\x1f\x7f]/.test(value)) {
      throw new Error(`Invalid HTTP header value for "${name}".`);
    }
    if (!OWN_HEADERS.has(lower)) kept[name] = value;
  }
  return kept;
}

/** The client sets them itself. */
const OWN_HEADERS: ReadonlySet<string> = new Set([
  'accept',
  'connection',
  'content-length',
  'content-type',
  'host',
  'last-event-id',
  'mcp-protocol-version',
  'mcp-session-id',
  'transfer-encoding',
]);

/** Fails for a skill that the format does not allow. Gives its name. */
export function parseAgentPluginSkill(text: string, folderName: string): { name: string } {
  const { frontMatter } = splitFrontMatter(normalizeContent(text));
  if (frontMatter === undefined) throw new Error('Missing YAML frontmatter.');
  const header = parseYaml(frontMatter);
  if (!isRecord(header)) throw new Error('Frontmatter must be an object.');
  const { name, description } = header;
  // Hyphens may only stand singly between letters or digits: `pdf-tools` passes, while `-pdf`,
  // `pdf--tools` and `PDF` fail.
  if (typeof name !== 'string' || name.length > 64 || !/^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name)) {
    throw new Error('Invalid Agent Skills name.');
  }
  if (name !== folderName) {
    throw new Error('Agent Skills name must match its parent directory.');
  }
  // Spreading counts code points, so an emoji that takes two UTF-16 units counts as one. A
  // description that is missing or is not a string counts as 0 and fails the range.
  const length = typeof description === 'string' ? [...description].length : 0;
  if (length < 1 || length > 1_024) {
    throw new Error('Agent Skills description must be 1-1024 characters.');
  }
  return { name };
}

function assertMembers(entry: Members, kind: string, allowed: readonly string[]): void {
  // Only the first unknown field is named, in the order of the file.
  const unknown = Object.keys(entry).find(member => !allowed.includes(member));
  if (unknown !== undefined) throw new Error(`Unknown ${kind} server field "${unknown}".`);
}

function isTextList(value: unknown): value is string[] {
  // An empty list passes, which the default for absent `args` relies on.
  return Array.isArray(value) && value.every(item => typeof item === 'string');
}

function isTextMap(value: unknown): value is Record<string, string> {
  return isRecord(value) && Object.values(value).every(item => typeof item === 'string');
}
