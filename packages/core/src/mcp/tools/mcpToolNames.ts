/**
 * Names of the tools that servers bring. Providers accept few characters and a limited length, and
 * the user allows a tool by its name, so no two tools may share one: whatever a name has lost stands
 * at its end as a hash of the original.
 */
import { createHash } from 'node:crypto';
import { matchesServerPattern } from '../mcpServerConfig.ts';

const MAX_NAME_LENGTH = 64;
const HASH_LENGTH = 8;
/** Leaves room for the tool's own name and its hash. */
const MAX_SERVER_LENGTH = 40;
const PREFIX = 'mcp__';

/** The name under which a server's tool is registered. */
export function getMcpToolName(server: string, tool: string): string {
  // A name that only looks as if it ended in a hash must not meet one that does.
  const serverPart = HASHED.test(server) ? appendHash(server, server) : getServerPart(server);
  return sanitizeToolNameForProvider(`${PREFIX}${serverPart}__${tool}`);
}

export function sanitizeToolNameForProvider(name: string): string {
  const safe = replaceUnsafe(name);
  return safe === name && safe.length <= MAX_NAME_LENGTH ? name : appendHash(safe, name);
}

/** The form in which settings may write the name of a server's tool, as the registry knows it. */
export function normalizeMcpToolName(name: string): string {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(name.trim()) ?? [];
  if (!server || !tool) return sanitizeToolNameForProvider(name.trim());
  return sanitizeToolNameForProvider(`${PREFIX}${getServerPart(server)}__${tool}`);
}

/**
 * For lists that forbid: `mcp__mail` also means the tools of a server that is called "Mail", and `*` stands for any
 * text. A list that allows takes names to the letter.
 */
export function forbidsMcpTool(entry: string, toolName: string): boolean {
  if (!isMcpToolName(entry)) return false;
  const [, server, tool = ''] = /^mcp__(.+?)__(.*)$/s.exec(toolName.toLowerCase()) ?? [];
  if (server === undefined) return false;
  const wanted = entry.slice(PREFIX.length).toLowerCase();
  if (isMeant(wanted, server)) return true;
  // The server's own name may hold two underscores, too.
  return Array.from(wanted.matchAll(/(?=__)/g)).some(
    ({ index }) =>
      isMeant(wanted.slice(0, index), server) && isMeant(wanted.slice(index + 2), tool),
  );
}

function isMeant(wanted: string, part: string): boolean {
  if (matchesServerPattern(part, wanted)) return true;
  const rest = HASHED.test(part) ? withoutSigns(part.replace(HASHED, '')) : '';
  return rest !== '' && matchesServerPattern(rest, withoutSigns(wanted));
}

/** What a provider's rules leave of a name, and of a pattern for it. */
function withoutSigns(name: string): string {
  return name.replace(/[^a-z0-9*-]+/g, '_').replace(/^_|_$/g, '');
}

export function isMcpToolName(name: string): boolean {
  return name.startsWith(PREFIX);
}

/** In small letters, and without what a provider's rules have made of the name. */
export function simplifyMcpToolName(name: string): string {
  const [, server = '', tool] = /^mcp__(.+?)(?:__(.*))?$/s.exec(name) ?? [];
  return [server, ...(tool === undefined ? [] : [tool])].reduce(
    (start, part) => `${start}__${replaceUnsafe(part.toLowerCase()).replace(HASHED, '')}`,
    'mcp',
  );
}

/** What stands for the server in the names of its tools. Two underscores end it. */
export function getServerPart(server: string): string {
  const safe = replaceUnsafe(server).replace(/_{2,}/g, '_').replace(/^_|_$/g, '');
  return safe === server && safe.length <= MAX_SERVER_LENGTH
    ? server
    : appendHash(safe, server, MAX_SERVER_LENGTH);
}

export function replaceUnsafe(name: string): string {
  return name.replace(/[^A-Za-z0-9_-]/g, '_');
}

const HASHED = /_[0-9a-f]{8}$/;

function appendHash(safe: string, original: string, maxLength = MAX_NAME_LENGTH): string {
  const hash = createHash('sha256').update(original).digest('hex').slice(0, HASH_LENGTH);
  return `${safe.slice(0, maxLength - HASH_LENGTH - 1)}_${hash}`;
}
