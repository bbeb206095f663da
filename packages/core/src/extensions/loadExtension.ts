/** Reads one extension with all that it brings. */
import { existsSync, statSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { basename, delimiter, dirname, join, sep } from 'node:path';
import { readSubagentFolder } from '../agents/definitions/definitionFolder.ts';
import type { SubagentConfig } from '../agents/definitions/subagentConfig.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { MCPServerConfig } from '../mcp/mcpServerConfig.ts';
import { SKILL_FILE_NAME } from '../skills/skillConfig.ts';
import { listSkillFolders } from '../skills/skillFolders.ts';
import { readTextIfPresent } from '../utils/files/readTextIfPresent.ts';
import { readRegularText } from '../utils/files/regularFile.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { parseJson } from '../utils/json/parseJson.ts';
import { findCommandFiles } from './commandFiles.ts';
import { loadAgentPluginServers, parseAgentPluginSkill } from './convert/agentPlugins.ts';
import { substituteHookVariables } from './convert/claude.ts';
import { readHooksFile, resolvePluginRelativeFile } from './convert/pluginFiles.ts';
import { getExtensionId } from './extensionId.ts';
import type {
  ExtensionConfig,
  ExtensionIdentity,
  ExtensionRecord,
  InstallMetadata,
} from './extensionRecord.ts';
import { getEnvContents } from './extensionSettings.ts';
import { resolveExtensionConfigLocale } from './localize.ts';
import {
  INSTALL_METADATA_FILE,
  readManifest,
  recursivelyHydrateStrings,
  type Variables,
} from './manifest.ts';

/**
 * The same workspaceDir is used twice: to look up the values of the settings and as what
 * "${workspacePath}" stands for.
 */
export interface LoadOptions {
  workspaceDir: string;
  locale: string;
  /** For a look at what the package says by itself. */
  ignoresSettings?: boolean;
}

/** In the order of their names. One that can't be read costs only itself. */
export async function loadExtensionsFromExtensionsDir(
  extensionsDir: string,
  options: LoadOptions,
): Promise<ExtensionRecord[]> {
  // The folders are read at the same time, but Promise.all keeps the order of its input, so the
  // sorted order survives however long one of them takes.
  const records = await Promise.all(
    (await listExtensionFolders(extensionsDir)).map(async folder => {
      try {
        const record = await loadExtension(folder, options);
        // loadExtension reports the name in the manifest, and only here is it exchanged for the
        // name of the install. Who calls loadExtension directly gets the manifest's name, also for
        // a linked extension.
        return record && { ...record, name: getInstalledName(folder, record) };
      } catch (error) {
        log.warn(`The extension in ${folder} is left out:`, error);
        return undefined;
      }
    }),
  );
  return records.filter(record => record !== undefined);
}

/** The author of a linked extension may rename it at any time. It stays known as it was linked. */
function getInstalledName(
  folder: string,
  { name, installMetadata }: Pick<ExtensionRecord, 'name' | 'installMetadata'>,
): string {
  // If the folder is "notes" and the linked manifest now says "notes-pro", the result is "notes".
  // For other installs the manifest decides.
  return installMetadata?.type === 'link' ? basename(folder) : name;
}

/** Only who they are, for a store that has lost its records. */
export async function listInstalledExtensions(extensionsDir: string): Promise<ExtensionIdentity[]> {
  const found: ExtensionIdentity[] = [];
  for (const folder of await listExtensionFolders(extensionsDir)) {
    try {
      const metadata = loadInstallMetadata(folder);
      // The id is made from the name in the manifest, as loadExtension does it, and not from the
      // installed name below. Both have to pass the same name, or one extension would have two
      // ids.
      const { name } = readManifest(getSourceFolder(folder, metadata));
      const installMetadata = metadata && { installMetadata: metadata };
      found.push({
        id: getExtensionId({ name }, metadata),
        name: getInstalledName(folder, { name, ...installMetadata }),
      });
    } catch (error) {
      log.warn(`The extension in ${folder} is left out:`, error);
    }
  }
  return found;
}

async function listExtensionFolders(extensionsDir: string): Promise<string[]> {
  // A folder that is missing or can't be listed counts as one without extensions. Links are let
  // through without a look at their target. One that leads to a file is dropped later by
  // loadExtension, and a broken one throws there and is logged.
  const entries = await readdir(extensionsDir, { withFileTypes: true }).catch(() => []);
  return entries
    .filter(entry => (entry.isDirectory() || entry.isSymbolicLink()) && !entry.name.startsWith('.'))
    .map(entry => join(extensionsDir, entry.name))
    .sort();
}

/** `folder` is that of the install: a linked extension lies elsewhere. */
export async function loadExtension(
  folder: string,
  { workspaceDir, locale, ignoresSettings }: LoadOptions,
): Promise<ExtensionRecord | undefined> {
  // statSync follows links and throws when there is nothing, so undefined means only that
  // something other than a folder is there.
  if (!statSync(folder).isDirectory()) return undefined;
  const installMetadata = loadInstallMetadata(folder);
  const path = getSourceFolder(folder, installMetadata);
  // The locale is settled before anything else reads the manifest, so descriptions of settings are
  // plain texts from here on.
  const raw = resolveExtensionConfigLocale(readManifest(path), locale);
  const { name, version, settings = [] } = raw;
  // The values are looked up with the folder of the install, not with the source of a linked
  // extension. When settings are ignored the map is empty, and a reference such as "${API_KEY}"
  // stays in the result as it is written.
  const values = ignoresSettings ? {} : await getEnvContents(folder, settings, workspaceDir);
  // These variables may be filled in anywhere in the config. The values of the settings are kept
  // in a map of their own, because they may go only to servers and hooks. Merging the two would
  // put secrets into the config at large.
  const variables = {
    extensionPath: path,
    CLAUDE_PLUGIN_ROOT: path,
    // It is another folder in each session, so what the user agrees to has to show the variable.
    ...(!ignoresSettings && { workspacePath: workspaceDir }),
    '/': sep,
    pathSeparator: delimiter,
  };
  const isAgentPlugin = installMetadata?.originSource === 'AgentPlugins';
  // Hooks and servers are taken out so that the general filling below does not touch them, for
  // each has its own rules. Hooks come back into the config only when they were given as a path,
  // and then just as written.
  const { hooks: declared, mcpServers: given = {}, ...rest } = raw;
  // For an Agent Plugin the servers in the manifest are not used at all, and what
  // loadAgentPluginServers returns does not pass through fillInServers.
  const mcpServers = isAgentPlugin
    ? await loadPluginServers(folder, path, name)
    : fillInServers(given, variables, values);
  const hooks = loadHooks(path, declared, variables, values);
  return {
    id: getExtensionId(raw, installMetadata),
    name,
    path,
    isActive: true,
    ...(version !== undefined && { version }),
    config: {
      ...recursivelyHydrateStrings(rest, variables),
      ...(Object.keys(mcpServers).length > 0 && { mcpServers }),
      ...(typeof declared === 'string' && { hooks: declared }),
    },
    contextFiles: findContextFiles(path, raw),
    skills: await loadSkills(path, isAgentPlugin),
    agents: loadAgents(path),
    ...(hooks && { hooks }),
    resolvedSettings: settings.flatMap(({ name: label, envVar }) => {
      // A setting that has no value yet is left out here, though it is still listed in the config.
      const value = values[envVar];
      return value === undefined ? [] : [{ name: label, envVar, value }];
    }),
    ...(isAgentPlugin && { format: 'agent-plugins-v1' as const }),
    ...(installMetadata && { installMetadata }),
  };
}

/**
 * Gives undefined when the file is missing, is no JSON object or has no text as its source. The
 * folder then counts as holding the extension itself. Only the source is checked, and the other
 * members are taken on the word of the cast.
 */
function loadInstallMetadata(folder: string): InstallMetadata | undefined {
  const value = parseJson(readTextIfPresent(join(folder, INSTALL_METADATA_FILE)) ?? '');
  if (!isRecord(value) || typeof value['source'] !== 'string') return undefined;
  // Written by the installation.
  return value as unknown as InstallMetadata;
}

function getSourceFolder(folder: string, metadata: InstallMetadata | undefined): string {
  return metadata?.type === 'link' ? metadata.source : folder;
}

/** The values of the settings reach the extension's own programs, and nobody else's. */
function fillInServers(
  servers: Record<string, MCPServerConfig>,
  variables: Variables,
  values: Variables,
): Record<string, MCPServerConfig> {
  // Filling has two rounds: the variables go into the whole server, the values only into env and
  // headers. With API_KEY set to "k1", an env of TOKEN "${API_KEY}" becomes TOKEN "k1" beside
  // API_KEY "k1", while "${API_KEY}" among the arguments stays as written.
  return Object.fromEntries(
    Object.entries(servers).map(([name, server]) => {
      // The user trusts a server, or does not; its author has no say in it.
      const { trust: _, headers, ...filled } = recursivelyHydrateStrings(server, variables);
      // The server's own env comes last and wins over a setting of the same name.
      const env = { ...values, ...recursivelyHydrateStrings(filled.env ?? {}, values) };
      // A server without a command is reached and not started, so it gets no values through env.
      // For it, headers are the way.
      const isProgram = filled.command !== undefined && Object.keys(env).length > 0;
      // Only the names of these are ever shown, and some values are secret.
      const hidden = headers && { headers: recursivelyHydrateStrings(headers, values) };
      return [name, { ...filled, ...hidden, ...(isProgram && { env }) }];
    }),
  );
}

async function loadPluginServers(
  folder: string,
  path: string,
  name: string,
): Promise<Record<string, MCPServerConfig>> {
  // The data folder is found from where the install lies, so a linked plug-in also keeps its data
  // with the user's extensions and not beside its source.
  const data = getPluginDataFolder(dirname(folder), name);
  const servers = await loadAgentPluginServers(path, data);
  // The folder is made only if at least one server is a program. As the call is recursive, it does
  // not fail on later loads when the folder is there.
  if (Object.values(servers).some(({ command }) => command)) await mkdir(data, { recursive: true });
  return servers;
}

/** What an Agent Plugin writes for itself. It stays when the files of the plug-in are replaced. */
export function getPluginDataFolder(extensionsDir: string, name: string): string {
  // With extensions in "/u/extensions" and the name "notes" this is "/u/extension-data/notes". It
  // lies outside the extensions folder, so listing the extensions never meets it.
  return join(dirname(extensionsDir), 'extension-data', name);
}

function findContextFiles(path: string, config: ExtensionConfig): string[] {
  // One name or a list is accepted, and the order of the list is kept. A name that does not
  // resolve, or that leads to no regular file, is passed over without a word.
  return [config.contextFileName ?? 'TARN.md'].flat().flatMap(name => {
    const file = resolvePluginRelativeFile(path, name);
    return file && statSync(file, { throwIfNoEntry: false })?.isFile() ? [file] : [];
  });
}

function loadHooks(
  path: string,
  declared: unknown,
  variables: Variables,
  values: Variables,
): Record<string, unknown> | undefined {
  // Hooks written into the manifest are used directly. A path, and also no declaration at all, is
  // left to readHooksFile.
  const hooks = isRecord(declared) ? declared : readHooksFile(path, declared);
  if (!hooks) return undefined;
  // The folder first, because it may need quotes.
  const written = substituteHookVariables(hooks, path) ?? {};
  // The workspace is held back for a last round, because the loop below finds the hooks that need
  // it by their unfilled reference. Were it filled in here, none would be found.
  const { workspacePath, ...others } = variables;
  const filled = recursivelyHydrateStrings(written, others);
  // Filling has built new objects and lists, so the hooks can be changed in place without altering
  // the manifest.
  for (const definition of Object.values(filled).flat()) {
    const list = isRecord(definition) ? definition['hooks'] : undefined;
    for (const hook of Array.isArray(list) ? list : []) {
      if (!isRecord(hook) || hook['type'] !== 'command') continue;
      // The member gets the reference and not the path. The last round turns it into the real
      // folder, or leaves it if there is no workspace to show.
      if (JSON.stringify(hook).includes(WORKSPACE)) hook['workspacePath'] = WORKSPACE;
      if (Object.keys(values).length === 0) continue;
      // Values reach a hook only as environment and are not filled into its command. What the hook
      // sets itself wins.
      hook['env'] = { ...values, ...(isRecord(hook['env']) ? hook['env'] : {}) };
    }
  }
  return workspacePath === undefined
    ? filled
    : recursivelyHydrateStrings(filled, { workspacePath });
}

/**
 * The quotes are plain ones, so this is the literal text that hydrateString looks for. It has to
 * match the key in the variables of loadExtension.
 */
const WORKSPACE = '${workspacePath}';

/** Their texts are read when somebody asks for them. */
async function loadSkills(
  path: string,
  isAgentPlugin: boolean,
): Promise<Array<{ name: string; filePath: string }>> {
  const root = join(path, 'skills');
  const names = existsSync(root) ? await listSkillFolders(root) : [];
  return names
    .map(name => ({ name, filePath: join(root, name, SKILL_FILE_NAME) }))
    .filter(({ filePath }) =>
      isAgentPlugin ? isAgentPluginSkill(filePath) : existsSync(filePath),
    );
}

/**
 * The parsed skill is thrown away, since only whether parsing succeeds counts. A faulty skill is
 * logged and costs the plug-in nothing else.
 */
function isAgentPluginSkill(filePath: string): boolean {
  try {
    parseAgentPluginSkill(readRegularText(filePath), basename(dirname(filePath)));
    return true;
  } catch (error) {
    log.warn(`The skill ${filePath} is left out:`, error);
    return false;
  }
}

/** Of the slash commands in the folders that the manifest names, or in the usual one. */
export async function loadCommandNames({
  path,
  config,
  format,
}: ExtensionRecord): Promise<string[]> {
  // An Agent Plugin has no command folders, so its result is empty. Folders that do not resolve or
  // do not exist are skipped, and a name found in two folders is listed twice.
  const names: string[] = [];
  const { commands = 'commands' } = config;
  const folders = format === 'agent-plugins-v1' ? [] : [commands].flat();
  for (const folder of folders.map(each => resolvePluginRelativeFile(path, each))) {
    if (!folder || !existsSync(folder)) continue;
    names.push(...(await findCommandFiles(folder, path)).map(({ name }) => name));
  }
  return names;
}

/**
 * The path is resolved only as a condition. If it does not resolve, no agents are read, and
 * complaints about single files go to the log.
 */
function loadAgents(path: string): SubagentConfig[] {
  return resolvePluginRelativeFile(path, 'agents')
    ? readSubagentFolder(join(path, 'agents'), 'extension', (_file, text) => log.warn(text))
    : [];
}

const log = createDebugLogger('EXTENSIONS');
