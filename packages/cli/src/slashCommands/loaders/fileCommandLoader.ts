import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { Config } from '@tarn-code/core/config/config';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { deriveDescription } from '@tarn-code/core/engine/outputStyles/styleFile';
import { type CommandFile, findCommandFiles } from '@tarn-code/core/extensions/commandFiles';
import { EXTENSION_PATH } from '@tarn-code/core/extensions/convert/claudeTexts';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { resolveContainedExistingPath } from '@tarn-code/core/extensions/install/containedPaths';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { explainClosedFile } from '@tarn-code/core/permissions/deniedReads';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { t } from '../../i18n/translate.ts';
import type { SlashCommand } from '../model/slashCommand.ts';
import type { CommandLoader } from '../registry/builtinCommands.ts';
import { readCommandFile } from './markdownCommand.ts';

export interface CommandFolder {
  path: string;
  /** `user`, `project` or the name of an extension. */
  source: string;
  extensionName?: string;
  /** Where the extension lies, for commands that name files of it. */
  extensionPath?: string;
  /** Links that lead out of this folder are not followed. */
  boundary?: string;
}

/** Makes a command of each Markdown file in the folders for that. */
export class FileCommandLoader implements CommandLoader {
  private readonly config: Config | undefined;

  constructor(config: Config | undefined) {
    this.config = config;
  }

  async loadCommands(signal: AbortSignal): Promise<SlashCommand[]> {
    const commands: SlashCommand[] = [];
    for (const folder of await this.getCommandDirectories()) {
      for (const file of await findCommandFiles(folder.path, folder.boundary)) {
        signal.throwIfAborted();
        commands.push(await createCommand(file, folder));
        // Hundreds of them must not hold up the keys that are typed meanwhile.
        await setImmediate();
      }
    }
    return commands;
  }

  /** Extensions come last, so that theirs are the names that have to give way. */
  async getCommandDirectories(): Promise<CommandFolder[]> {
    const { config } = this;
    if (config?.isSafeMode()) return [];
    const user = Storage.getUserCommandsDir();
    const root = config?.getProjectRoot() ?? process.cwd();
    const project = (config?.getStorage() ?? new Storage(root)).getProjectCommandsDir();
    const folders: CommandFolder[] = [{ path: user, source: 'user' }];
    // In the home folder both are the same.
    if (project !== user && mayRunProjectCode(config?.isTrustedFolder())) {
      folders.push({ path: project, source: 'project', boundary: root });
    }
    const extensions = (config?.getActiveExtensions() ?? [])
      .filter(isInOwnFormat)
      .sort((one, other) => one.name.localeCompare(other.name));
    for (const extension of extensions) {
      const { name: source } = extension;
      const extensionName = readText(extension.config, 'displayName') || source;
      const paths = await this.getExtensionCommandsPaths(extension);
      const extensionPath = extension.path;
      folders.push(...paths.map(path => ({ path, source, extensionName, extensionPath })));
    }
    return folders;
  }

  async getExtensionCommandsPaths({ name, path }: ExtensionRecord): Promise<string[]> {
    const named = readNamedFolders(name, path);
    if (!named) return [join(path, 'commands')].filter(folder => existsSync(folder));
    const found = await Promise.all(
      named.map(folder =>
        resolveContainedExistingPath(path, resolve(path, folder)).catch(error => {
          log.debug(`${name} has no such folder of commands:`, error);
          return undefined;
        }),
      ),
    );
    return found.filter(folder => folder !== undefined);
  }
}

/** Packages of another kind bring commands in another way. */
function isInOwnFormat(extension: ExtensionRecord): boolean {
  return (
    readText(extension, 'format') !== 'agent-plugins-v1' &&
    readText(extension.installMetadata, 'originSource') !== 'AgentPlugins'
  );
}

/** Nothing when the manifest leaves it at the usual folder. */
function readNamedFolders(extensionName: string, path: string): string[] | undefined {
  const manifest = join(path, 'tarn-extension.json');
  if (!existsSync(manifest)) return undefined;
  try {
    const commands = readMember(JSON.parse(readRegularText(manifest)), 'commands');
    if (typeof commands === 'string') return [commands];
    if (!Array.isArray(commands)) return undefined;
    return commands.filter(folder => typeof folder === 'string');
  } catch (error) {
    log.warn(`Failed to read extension config for ${extensionName}:`, error);
    return undefined;
  }
}

async function createCommand(
  { name, path }: CommandFile,
  { source, extensionName, extensionPath }: CommandFolder,
): Promise<SlashCommand> {
  return {
    ...(await readDescription(path)),
    name,
    kind: 'file',
    source,
    ...(extensionName && { sourceLabel: extensionName }),
    // The file is read once more, so that a change of it counts at once.
    action: async (context, args) => {
      // The list may be older than a change of mind.
      const { config } = context.services;
      const isTrusted = mayRunProjectCode(config?.isTrustedFolder());
      if (source === 'project' && !extensionName && !isTrusted) {
        throw new Error(t('You do not trust this folder, so its commands do not run.'));
      }
      // A link may lead to any file of the project.
      const closed = config && explainClosedFile(config, path);
      if (closed !== undefined) throw new Error(`${path}: ${closed}`);
      const { prompt } = await readCommandFile(path);
      if (!prompt && !args) throw new Error(`${path}: There is no text below the header.`);
      const { expandPrompt } = await import('./expandPrompt.ts');
      const template = extensionPath
        ? prompt.replaceAll(EXTENSION_PATH, () => extensionPath)
        : prompt;
      return { type: 'submit_prompt', content: await expandPrompt(template, args, name, context) };
    },
  };
}

/** One that can't be read stays in the list, and says why when it is called. */
async function readDescription(
  path: string,
): Promise<Pick<SlashCommand, 'description' | 'argumentHint'>> {
  try {
    const { frontMatter, prompt } = await readCommandFile(path);
    const argumentHint = sanitizeLine(readText(frontMatter, 'argument-hint') ?? '');
    const description = readText(frontMatter, 'description') || deriveDescription(prompt);
    return {
      description: sanitizeLine(description) || path,
      ...(argumentHint && { argumentHint }),
    };
  } catch (error) {
    log.warn(`The command file ${path} can not be read:`, error);
    return { description: sanitizeLine(getErrorMessage(error)) };
  }
}

const log = createDebugLogger('COMMANDS');
