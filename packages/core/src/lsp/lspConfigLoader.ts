/*
 * Reads the servers that a workspace and its extensions ask for, and turns loose JSON into checked
 * `LspServerConfig` objects. Each entry is keyed by its language and goes through `parseEntry`;
 * `joinLanguages` then unites entries that describe the same server. The tolerant path logs and
 * leaves out what it can't use, while the strict path ends with an error at the first bad entry.
 * User and extension servers are loaded separately and brought together by `mergeConfigs`.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hasErrorCode, normalizeError } from '../utils/errors/errors.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember, readText } from '../utils/json/members.ts';
import { canonicalJsonStringify } from '../utils/json/safeJson.ts';
import { getRealPath, isSubpath } from '../utils/paths/paths.ts';
import { realpathNearestExisting } from '../utils/paths/symlinks.ts';
import {
  LSP_CONFIG_FILE,
  type LspServerConfig,
  type LspSocketOptions,
  type LspTransport,
} from './lspTypes.ts';

export type LspExtension = Pick<ExtensionRecord, 'name' | 'path' | 'config'>;

/**
 * There are no partial results: one bad entry withholds the good ones too.
 */
export type StrictConfigs = { ok: true; configs: LspServerConfig[] } | { ok: false; error: Error };

interface ParseOptions {
  /**
   * Makes `trustRequired` true even where the entry says false.
   */
  forceTrustRequired?: boolean;
  /** A command written as a path counts from here. */
  commandFolder?: string;
}

/** Reads which language servers a project and the active extensions want. */
export class LspConfigLoader {
  private readonly workspaceRoot: string;
  private readonly configFile: string;

  constructor(workspaceRoot: string) {
    // Made absolute once, so that a later change of the current directory has no effect.
    this.workspaceRoot = path.resolve(workspaceRoot);
    this.configFile = path.join(this.workspaceRoot, LSP_CONFIG_FILE);
  }

  /** A file that nobody understands means no servers. */
  loadUserConfigs(): LspServerConfig[] {
    try {
      const source: unknown = JSON.parse(readRegularText(this.configFile));
      return this.parseConfigSource(source, this.configFile, { forceTrustRequired: true });
    } catch (error) {
      // A missing file just means that no servers are configured, so it causes no warning.
      if (!hasErrorCode(error, 'ENOENT')) {
        log.warn('Failed to load user .lsp.json config:', error);
      }
      return [];
    }
  }

  /** Tells the first problem. A missing file is none. */
  loadUserConfigsStrict(): StrictConfigs {
    try {
      const source: unknown = JSON.parse(readRegularText(this.configFile));
      return this.parseUserConfigSourceStrict(source, this.configFile);
    } catch (error) {
      if (hasErrorCode(error, 'ENOENT')) return { ok: true, configs: [] };
      return { ok: false, error: normalizeError(error) };
    }
  }

  loadExtensionConfigs(extensions: readonly LspExtension[]): LspServerConfig[] {
    return extensions.flatMap(extension => {
      const { lspServers } = extension.config;
      if (lspServers === undefined) return [];
      // Commands count from the extension's own folder, even if the servers are listed in a file
      // deeper inside.
      const options = { commandFolder: extension.path };
      try {
        if (typeof lspServers !== 'string') {
          return this.parseConfigSource(lspServers, extension.path, options);
        }
        const file = path.resolve(extension.path, lspServers);
        // Real paths are compared, so a link that leads out of the extension is noticed just like
        // a `..` in the name.
        if (!isSubpath(getRealPath(extension.path), getRealPath(file))) {
          throw new Error(`${lspServers} lies outside of the extension`);
        }
        return this.parseConfigSource(JSON.parse(readRegularText(file)), file, options);
      } catch (error) {
        // Caught for each extension separately, so a broken one doesn't cost the others their
        // servers.
        log.warn(`The language servers of ${extension.name} are left out:`, error);
        return [];
      }
    });
  }

  /** A server of the user takes the place of an extension's server of the same name. */
  mergeConfigs(
    extensionConfigs: readonly LspServerConfig[],
    userConfigs: readonly LspServerConfig[],
  ): LspServerConfig[] {
    // A map keeps the place of a key that is set again. Extension servers `a` and `b` with a
    // user's `a` give the user's `a` first and then `b`. Between two extensions the later one
    // wins.
    const merged = new Map<string, LspServerConfig>();
    for (const config of [...extensionConfigs, ...userConfigs]) merged.set(config.name, config);
    return [...merged.values()];
  }

  parseConfigSource(
    source: unknown,
    origin: string,
    options: ParseOptions = {},
  ): LspServerConfig[] {
    if (!isRecord(source)) return [];
    const configs = Object.entries(source).flatMap(([language, entry]) => {
      const config = this.parseEntry(language, entry, options);
      // Only this entry is lost. The rest of the source is still read.
      if (!config) log.warn(`Invalid LSP server config in ${origin}: ${language}`);
      return config ? [config] : [];
    });
    return joinLanguages(configs);
  }

  parseUserConfigSourceStrict(source: unknown, origin: string): StrictConfigs {
    const fail = (message: string): StrictConfigs => ({ ok: false, error: new Error(message) });
    if (!isRecord(source)) return fail(`LSP config in ${origin} must be an object`);
    const configs: LspServerConfig[] = [];
    for (const [key, entry] of Object.entries(source)) {
      // `parseEntry` would refuse this as well, but the check here lets the message tell a wrong
      // type from an unusable entry.
      if (!isRecord(entry)) return fail(`LSP config error in ${origin}: ${key} must be an object`);
      const config = this.parseEntry(key, entry, { forceTrustRequired: true });
      if (!config) return fail(`Invalid LSP server config in ${origin}: ${key}`);
      configs.push(config);
    }
    return { ok: true, configs: joinLanguages(configs) };
  }

  /** Where a server works. It never leaves the workspace, not even by a link. */
  resolveWorkspaceFolder(value: unknown): string {
    if (typeof value !== 'string' || !value.trim()) return this.workspaceRoot;
    const folder = path.resolve(this.workspaceRoot, value);
    // Both checks are needed. The first looks at the path as text and stops `..`, the second
    // follows links. A folder that doesn't exist yet is judged by its nearest existing parent, so
    // `out/new` is refused when `out` links to somewhere else.
    const isInside =
      isSubpath(this.workspaceRoot, folder) &&
      isSubpath(getRealPath(this.workspaceRoot), realpathNearestExisting(folder));
    // The path is returned as it was resolved from the text, with links left in place.
    if (isInside) return folder;
    log.warn(
      `LSP workspaceFolder must be within ${this.workspaceRoot}; using workspace root instead.`,
    );
    return this.workspaceRoot;
  }

  private parseEntry(
    language: string,
    entry: unknown,
    { forceTrustRequired, commandFolder }: ParseOptions,
  ): LspServerConfig | undefined {
    if (!isRecord(entry)) return undefined;
    // A blank command becomes undefined, so it counts as absent for both the transport and the
    // name.
    const given = readText(entry, 'command')?.trim() || undefined;
    // Only extensions bring a `commandFolder`. A command from the user's file stays as written.
    const command = given && commandFolder ? resolveCommand(given, commandFolder) : given;
    const socket = normalizeSocketOptions(entry);
    const transport = readTransport(entry['transport'], command, socket);
    if (!transport) return undefined;
    const env = normalizeEnv(entry['env']);
    const extensionToLanguage = normalizeExtensionToLanguage(entry['extensionToLanguage']);
    const { args, initializationOptions, settings, restartOnCrash, maxRestarts } = entry;
    const startupTimeout = readMilliseconds(entry['startupTimeout']);
    const shutdownTimeout = readMilliseconds(entry['shutdownTimeout']);
    const rootUri = readText(entry, 'rootUri');
    // The name is the command as written or else the language, so `./bin/rb` keeps that name
    // although `command` holds the full path. Optional settings that are absent or unusable leave
    // no member behind. `restartOnCrash` is on unless the entry says exactly false.
    return {
      name: given ?? language,
      languages: [language],
      transport,
      ...(command && { command }),
      ...(Array.isArray(args) && { args: args.map(String) }),
      ...(env && { env }),
      ...(initializationOptions !== undefined && { initializationOptions }),
      ...(settings !== undefined && { settings }),
      ...(extensionToLanguage && { extensionToLanguage }),
      workspaceFolder: this.resolveWorkspaceFolder(entry['workspaceFolder']),
      ...(rootUri && { rootUri }),
      ...(startupTimeout !== undefined && { startupTimeout }),
      ...(shutdownTimeout !== undefined && { shutdownTimeout }),
      restartOnCrash: restartOnCrash !== false,
      ...(typeof maxRestarts === 'number' && Number.isFinite(maxRestarts) && { maxRestarts }),
      trustRequired: forceTrustRequired || entry['trustRequired'] !== false,
      ...(socket && { socket }),
    };
  }
}

/** Equal for configurations that mean the same, whatever the order of their members. */
export function lspServerConfigHash(config: LspServerConfig): string {
  // Plain JSON would keep the order of members and so give one configuration several hashes. The
  // order within lists, such as `args`, still changes the result.
  return createHash('sha256').update(canonicalJsonStringify(config)).digest('hex');
}

export function normalizeEnv(value: unknown): Record<string, string> | undefined {
  // Environment variables are text, so numbers and booleans are converted, while null, lists and
  // objects are dropped: `{ B: 1, D: {} }` gives `{ B: '1' }`.
  const entries = Object.entries(isRecord(value) ? value : {}).flatMap(([name, it]) =>
    ['string', 'number', 'boolean'].includes(typeof it) ? [[name, String(it)] as const] : [],
  );
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

export function normalizeExtensionToLanguage(value: unknown): Record<string, string> | undefined {
  const entries = Object.entries(isRecord(value) ? value : {}).flatMap(([key, language]) => {
    // Brings `.GO` and `go` to the same key, in the form that `getExtension` gives for a file.
    const extension = key.replace(/^\./, '').toLowerCase();
    return extension && typeof language === 'string' ? [[extension, language] as const] : [];
  });
  // An empty map becomes undefined, because `resolveLanguageId` takes any map as final and would
  // find no language in an empty one.
  return entries.length > 0 ? Object.fromEntries(entries) : undefined;
}

export function normalizePort(value: unknown): number | undefined {
  // Digits are tested first because `Number` alone would also accept `0x50`, `1e3` or blank text.
  // Spaces around and leading zeros do no harm: `' 80 '` gives 80 and `'08080'` gives 8080.
  const isDigits = typeof value === 'string' && /^[0-9]+$/.test(value.trim());
  const port = isDigits ? Number(value) : value;
  // Text other than digits arrives here unchanged and fails, as `isSafeInteger` converts nothing.
  // The same goes for `true`, and 3.5 is no integer.
  const isPort = Number.isSafeInteger(port) && Number(port) >= 1 && Number(port) <= MAX_TCP_PORT;
  return isPort ? Number(port) : undefined;
}

const MAX_TCP_PORT = 65_535;

export function normalizeSocketOptions(
  entry: Record<string, unknown>,
): LspSocketOptions | undefined {
  const { socket } = entry;
  // A plain string is taken as the path of a socket.
  if (typeof socket === 'string') return socket ? { path: socket } : undefined;
  // Without a `socket` object the address may stand in the entry itself, as in `{ host: 'h', port:
  // 8080 }`.
  const source = isRecord(socket) ? socket : entry;
  const host = readText(source, 'host');
  const socketPath = readText(source, 'path') ?? readText(source, 'socketPath');
  const port = normalizePort(readMember(source, 'port'));
  // A host alone is no address. It takes a port or a path.
  if (!socketPath && port === undefined) return undefined;
  return {
    ...(host && { host }),
    ...(port !== undefined && { port }),
    ...(socketPath && { path: socketPath }),
  };
}

/** Nothing when the entry can't lead to a server. */
function readTransport(
  value: unknown,
  command: string | undefined,
  socket: LspSocketOptions | undefined,
): LspTransport | undefined {
  // With no transport given, a socket is chosen only if there is no command; otherwise the next
  // line picks `stdio`. An address with both a path and a port counts as `socket`.
  if (value === undefined && !command && socket) return socket.path ? 'socket' : 'tcp';
  if (value === undefined || value === 'stdio') return command ? 'stdio' : undefined;
  // Without an address this gives undefined, and `parseEntry` refuses the entry.
  if (value === 'tcp' || value === 'socket') return socket && value;
  return undefined;
}

function readMilliseconds(value: unknown): number | undefined {
  // Zero, negative numbers and NaN fail the comparison. A time that is too long is left out and
  // not cut down to the limit.
  return typeof value === 'number' && value > 0 && value <= MAX_TIMER_MS ? value : undefined;
}

/** Timers can't be set for longer and would run off at once. */
const MAX_TIMER_MS = 2 ** 31 - 1;

function resolveCommand(command: string, folder: string): string {
  // A bare name such as `gopls` stays as it is, while `./bin/rb` becomes a full path. An absolute
  // path is not moved into the folder.
  return /[\\/]/.test(command) ? path.resolve(folder, command) : command;
}

/**
 * Servers are named after their commands. Two entries that differ only in the language are one server
 * for both; `node` with two scripts is two.
 */
function joinLanguages(configs: readonly LspServerConfig[]): LspServerConfig[] {
  const joined: LspServerConfig[] = [];
  for (const config of configs) {
    // Entries without a command match nothing, so servers reached by a socket are not joined.
    // Commands are compared and not names, because a name may already have a language added.
    const sameName = joined.filter(it => it.command === config.command && config.command);
    const same = sameName.find(it => hashWithoutLanguage(it) === hashWithoutLanguage(config));
    if (!same) {
      // Keeps servers apart for `mergeConfigs`, which goes by name. Two `node` entries with
      // different scripts, for `css` and then `html`, become `node` and `node (html)`.
      const name =
        sameName.length > 0 ? `${config.name} (${config.languages.join(', ')})` : config.name;
      // A copy, because later entries may still add to it below and the parsed configurations
      // should stay as they were.
      joined.push({ ...config, name });
      continue;
    }
    same.languages = [...same.languages, ...config.languages];
    if (same.extensionToLanguage || config.extensionToLanguage) {
      same.extensionToLanguage = { ...same.extensionToLanguage, ...config.extensionToLanguage };
    }
  }
  return joined;
}

function hashWithoutLanguage(config: LspServerConfig): string {
  // The name must go, since `joinLanguages` may have changed it: `node (html)` would otherwise
  // never match a later `node` entry with the same script.
  const { name: _name, languages: _languages, extensionToLanguage: _extensions, ...rest } = config;
  return canonicalJsonStringify(rest);
}

/**
 * Stands below the code that uses it, which works because that code runs only after the module has
 * loaded. Nothing that runs during loading may log above this point.
 */
const log = createDebugLogger('LSP');
