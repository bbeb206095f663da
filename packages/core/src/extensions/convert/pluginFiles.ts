/** The files that a plug-in names in its manifest. None of them lies outside of its folder. */
import { existsSync, realpathSync } from 'node:fs';
import { isAbsolute, resolve } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { stripAnsiAndControl } from '../../utils/text/sanitizeText.ts';
import { normalizeClaudeMcpServer } from './claude.ts';

/** Null when the path leads out of the plug-in. The file need not exist. */
export function resolvePluginRelativeFile(
  pluginFolder: string,
  relativePath: string,
): string | null {
  // Refusing gives null instead of throwing, so callers can skip one bad path and keep the rest of
  // the plug-in.
  const refuse = (reason: string) => {
    log.warn(`Ignoring ${reason}`);
    return null;
  };
  // Must come before `resolve`, which would drop the plug-in's folder when given an absolute path.
  if (isAbsolute(relativePath)) {
    return refuse(
      `absolute path "${relativePath}" in plugin config; only paths inside the plugin are allowed.`,
    );
  }
  // Folds the `..` parts first: `a/../../x` in `/p` becomes `/x`, which the next check refuses.
  const path = resolve(pluginFolder, relativePath);
  if (!isWithinRoot(path, pluginFolder)) {
    return refuse(`path "${relativePath}" in plugin config; it escapes the plugin directory.`);
  }
  // The check above sees only text, not links. Both sides are made real, since the plug-in's
  // folder may itself be reached through a link. `realpathSync` throws for a missing path, hence
  // `existsSync` before it.
  if (existsSync(path) && !isWithinRoot(realpathSync(path), realpathSync(pluginFolder))) {
    return refuse(
      `path "${relativePath}" in plugin config; it resolves through a symlink outside the plugin directory.`,
    );
  }
  return path;
}

/** The hooks of the file that a manifest names, or of the usual one. */
export function readHooksFile(
  path: string,
  declared: unknown,
): Record<string, unknown> | undefined {
  // Anything but a string, also a missing value, leads to the usual file. Hooks written directly
  // into the manifest are handled by the caller.
  const name = typeof declared === 'string' ? declared : 'hooks/hooks.json';
  const file = resolvePluginRelativeFile(path, name);
  if (!file || !existsSync(file)) return undefined;
  const value: unknown = JSON.parse(readRegularText(file));
  // Takes both shapes: `{ "hooks": { "Stop": [] } }` and `{ "Stop": [] }` give the same result.
  const hooks = isRecord(value) && isRecord(value['hooks']) ? value['hooks'] : value;
  if (isRecord(hooks)) return hooks;
  throw new Error(`${name} holds no hooks.`);
}

type Servers = Record<string, unknown>;

/** The servers that a manifest holds or names, else those of the usual file. */
export async function resolveMcpServers(
  pluginFolder: string,
  configured: unknown,
  product: string,
): Promise<Servers | undefined> {
  // A file that the manifest names may hold the bare map of servers; the usual file must have the
  // wrapper.
  if (typeof configured === 'string') {
    return loadMcpServersFile(pluginFolder, configured, product, false);
  }
  if (configured === undefined || configured === null) {
    return loadMcpServersFile(pluginFolder, '.mcp.json', product, true);
  }
  if (isRecord(configured)) return normalizeMcpServers(configured, 'its manifest', product);
  throw new Error(`${product} plugin mcpServers must be an object or file path`);
}

async function loadMcpServersFile(
  pluginFolder: string,
  relativePath: string,
  product: string,
  requireWrapper: boolean,
): Promise<Servers | undefined> {
  const path = resolvePluginRelativeFile(pluginFolder, relativePath);
  // A missing file means no servers and is no error, even when the manifest names it.
  if (path === null || !existsSync(path)) return undefined;
  // The path and the parser's message can carry text from the plug-in, so control characters are
  // removed before anyone prints them.
  const fail = (reason: string): never => {
    const text = `Invalid ${product} MCP configuration at ${relativePath}: ${reason}`;
    throw new Error(stripAnsiAndControl(text));
  };
  let value: unknown;
  try {
    value = JSON.parse(readRegularText(path));
  } catch (error) {
    fail(getErrorMessage(error));
  }
  if (!isRecord(value)) return fail('expected a JSON object');
  // The key alone decides. If `mcpServers` is there but is no object, this fails instead of
  // reading the key as the name of a server.
  const isWrapped = Object.hasOwn(value, 'mcpServers');
  // For `{ "s": {…} }` this gives the whole object when a wrapper is optional, and undefined when
  // it is required, which fails on the next line.
  const servers = isWrapped ? value['mcpServers'] : requireWrapper ? undefined : value;
  if (!isRecord(servers)) return fail('expected an "mcpServers" object');
  return normalizeMcpServers(servers, relativePath, product);
}

function normalizeMcpServers(servers: Servers, sourcePath: string, product: string): Servers {
  return Object.fromEntries(
    Object.entries(servers).map(([name, entry]) => {
      // `convertClaudeToTarnConfig` normalizes these entries once more, so a second pass must
      // change nothing: `{ type: 'http', url: 'u' }` becomes `{ httpUrl: 'u' }` and then stays so.
      // One entry that is no object fails the whole list.
      if (isRecord(entry)) return [name, normalizeClaudeMcpServer(entry)];
      throw new Error(
        stripAnsiAndControl(
          `Invalid ${product} MCP configuration at ${sourcePath}: server entries must be JSON objects`,
        ),
      );
    }),
  );
}

const log = createDebugLogger('EXTENSIONS');
