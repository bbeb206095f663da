/** Reads the tool servers that somebody has set up for Claude Code or Claude Desktop. */
import { homedir } from 'node:os';
import path from 'node:path';
import { normalizeClaudeMcpServer } from '@tarn-code/core/extensions/convert/claude';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { validateMcpServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { stripComments } from 'jsonc-parser';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';

export type McpImportSource = 'claude-code' | 'claude-desktop' | 'all';
export type McpImportScope = 'user' | 'project';
/**
 * Keyed by server name.
 */
type Servers = Record<string, MCPServerConfig>;

export interface ScannedMcpSource {
  source: 'claude-code' | 'claude-desktop';
  label: string;
  path: string;
  servers: Servers;
  errors: string[];
  /** The file exists and is not blank. */
  found: boolean;
}

export interface McpImportOptions {
  source: McpImportSource;
  scope?: McpImportScope;
  cwd?: string;
  homeDir?: string;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
}

export interface McpImportResult {
  scope: McpImportScope;
  settingScope: SettingScope;
  scanned: ScannedMcpSource[];
  imported: Array<{ name: string; source: string }>;
  skipped: Array<{ name: string; source: string; reason: 'reserved-name' | 'already-exists' }>;
  /** Servers whose variables or headers were left out, since others read the project's file. */
  withoutSecrets: string[];
  errors: string[];
}

/**
 * Scans the sources in order, sorts out names that can't be taken and writes the rest to the
 * settings of one scope in a single change. Sources that failed don't stop the import; their
 * messages are passed on in errors.
 */
export function importClaudeMcpServers(
  options: McpImportOptions & { settings: LoadedSettings },
): McpImportResult {
  const { settings, scope = 'user' } = options;
  const settingScope = scope === 'user' ? SettingScope.User : SettingScope.Workspace;
  const existing: unknown = settings.forScope(settingScope).originalSettings.mcpServers;
  // Checked before any source is read. Spreading a value that isn't an object would lose it when
  // the entry is written.
  if (existing !== undefined && !isRecord(existing)) {
    throw new Error('Existing mcpServers setting must be an object.');
  }
  const servers: Record<string, unknown> = {};
  // Names from the merged settings count too, so a server that another scope already defines is
  // not imported a second time.
  const taken = new Set([
    ...Object.keys(existing ?? {}),
    ...Object.keys(settings.merged.mcpServers ?? {}),
  ]);
  const scanned = loadClaudeMcpSources(options);
  const result: McpImportResult = {
    scope,
    settingScope,
    scanned,
    imported: [],
    skipped: [],
    withoutSecrets: [],
    errors: scanned.flatMap(({ errors }) => errors),
  };
  for (const { label: source, servers: found } of scanned) {
    for (const [name, server] of Object.entries(found)) {
      // Reserved names must be turned away before the assignment to `servers` below, where a
      // `__proto__` key would set the prototype instead of adding an entry.
      if (RESERVED_NAMES.has(name) || taken.has(name)) {
        const reason = RESERVED_NAMES.has(name) ? 'reserved-name' : 'already-exists';
        result.skipped.push({ name, source, reason });
        continue;
      }
      // Makes the first source win: a later one with the same name is skipped as already-exists.
      taken.add(name);
      result.imported.push({ name, source });
      const { env, headers, ...harmless } = server;
      // The user's own file keeps env and headers. For the project scope both are dropped as soon
      // as either is present, even if empty, and the server is still imported without them.
      const hasSecrets = scope === 'project' && (env !== undefined || headers !== undefined);
      if (hasSecrets) result.withoutSecrets.push(name);
      servers[name] = hasSecrets ? harmless : server;
    }
  }
  // With nothing to import, the settings file is left untouched.
  if (result.imported.length > 0) {
    // What was there first stays, also when it has come since the file was read.
    const change = (present: unknown) => ({ ...servers, ...(isRecord(present) && present) });
    settings.changeEntry({ scope: settingScope, path: ['mcpServers'], change });
  }
  return result;
}

/** These would change every object. */
const RESERVED_NAMES: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

/**
 * Reads the wanted candidates in the order listCandidates gives them, which decides who wins when
 * names clash. A path that comes up twice is read once, under its first label.
 */
export function loadClaudeMcpSources(options: McpImportOptions): ScannedMcpSource[] {
  const seen = new Set<string>();
  return listCandidates(options)
    .filter(candidate => {
      const isWanted = options.source === 'all' || options.source === candidate.source;
      if (!isWanted || seen.has(candidate.path)) return false;
      seen.add(candidate.path);
      return true;
    })
    .map(readSource);
}

interface Candidate extends Pick<ScannedMcpSource, 'source' | 'label' | 'path'> {
  /** The folder whose own servers are meant, instead of those at the top. */
  project?: string;
}

/**
 * The more specific place comes first for a project: its own settings file, then its entry in
 * `.claude.json`. For the user, `.claude.json` precedes the global settings. The desktop file is
 * last in both cases.
 */
function listCandidates({
  scope = 'user',
  cwd = process.cwd(),
  homeDir = homedir(),
  platform = process.platform,
  env = process.env,
}: McpImportOptions): Candidate[] {
  const main = path.join(homeDir, '.claude.json');
  const settingsOf = (folder: string) => path.join(folder, '.claude', 'settings.json');
  const source = 'claude-code';
  const ofCode: Candidate[] =
    scope === 'project'
      ? [
          { source, label: 'Claude Code project settings', path: settingsOf(cwd) },
          { source, label: 'Claude Code', path: main, project: normalizeProject(cwd) },
        ]
      : [
          { source, label: 'Claude Code', path: main },
          { source, label: 'Claude Code global settings', path: settingsOf(homeDir) },
        ];
  const desktop = path.join(
    getDesktopFolder(homeDir, platform, env),
    'Claude',
    'claude_desktop_config.json',
  );
  return [...ofCode, { source: 'claude-desktop', label: 'Claude Desktop', path: desktop }];
}

function getDesktopFolder(home: string, platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string {
  // An empty APPDATA falls back as well; with `??` it would produce a relative path.
  if (platform === 'win32') return env['APPDATA'] || path.join(home, 'AppData', 'Roaming');
  if (platform === 'darwin') return path.join(home, 'Library', 'Application Support');
  return path.join(home, '.config');
}

/**
 * Never throws for a file that is unreadable or malformed: the problem goes into errors, so the
 * other sources are still read.
 */
function readSource({ project, ...candidate }: Candidate): ScannedMcpSource {
  const result: ScannedMcpSource = { ...candidate, servers: {}, errors: [], found: false };
  // Sets found although no servers could be taken, which keeps a broken file apart from an absent
  // one.
  const fail = (error: string) => ({ ...result, errors: [error], found: true });
  let text: string;
  try {
    text = readRegularText(candidate.path);
  } catch (error) {
    // ENOTDIR arises when a part of the path is a file, so the source can't exist there either.
    if (hasErrorCode(error, 'ENOENT', 'ENOTDIR')) return result;
    return fail(`Failed to read ${candidate.path}: ${getErrorMessage(error)}`);
  }
  if (!text.trim()) return result;
  let parsed: unknown;
  try {
    // JSON.parse rejects comments, so they are taken out first. Trailing commas remain an error.
    parsed = JSON.parse(stripComments(text));
  } catch (error) {
    return fail(`Failed to parse ${candidate.path}: ${getErrorMessage(error)}`);
  }
  if (!isRecord(parsed)) return fail(`${candidate.path} must contain a JSON object`);
  const holder = project === undefined ? parsed : findProject(parsed['projects'], project);
  const where =
    project === undefined
      ? candidate.path
      : `${candidate.path} projects[${JSON.stringify(project)}]`;
  // The copied servers and errors must come last in the spread, to replace the empty ones from
  // `result`. A project without an entry leads to undefined here, which gives no servers and no
  // error.
  return { ...result, found: true, ...copyMcpServers(holder?.['mcpServers'], where) };
}

/**
 * Expects `folder` to be normalized already, as listCandidates does, and normalizes each key to
 * match. Among several matching keys the first whose value is an object is taken.
 */
function findProject(projects: unknown, folder: string): Record<string, unknown> | undefined {
  const entries = isRecord(projects) ? Object.entries(projects) : [];
  return entries
    .filter(([name]) => normalizeProject(name) === folder)
    .map(([, entry]) => entry)
    .find(isRecord);
}

/**
 * Makes different spellings comparable: `/work/app/` and `/work/app` become equal. On Windows,
 * letter case is ignored too. This goes by the running platform, not by the platform option.
 */
function normalizeProject(folder: string): string {
  const resolved = path.resolve(folder);
  return process.platform === 'win32' ? resolved.toLowerCase() : resolved;
}

function copyMcpServers(
  declared: unknown,
  where: string,
): Pick<ScannedMcpSource, 'servers' | 'errors'> {
  // A missing member is normal. Any other value that isn't an object is reported, null included.
  if (declared === undefined) return { servers: {}, errors: [] };
  if (!isRecord(declared)) return { servers: {}, errors: [`${where} has no "mcpServers" object`] };
  const errors: string[] = [];
  // Each entry is judged by itself, so a bad one costs only its own server and leaves a message.
  const servers = Object.entries(declared).flatMap(
    ([name, entry]): Array<[string, MCPServerConfig]> => {
      if (!isRecord(entry)) {
        errors.push(`${where}: server "${name}" is not an object - skipped`);
        return [];
      }
      // The validator takes a map of servers, so the single one is wrapped under a key of its own.
      const converted = { server: normalizeClaudeMcpServer(entry) };
      if (validateMcpServerConfig(converted) && converted.server) return [[name, converted.server]];
      errors.push(`${where}: server "${name}" has a member of the wrong kind - skipped`);
      return [];
    },
  );
  // Object.fromEntries creates own properties even for `__proto__`, so such a name survives to be
  // reported as reserved by the import.
  return { servers: Object.fromEntries(servers), errors };
}
