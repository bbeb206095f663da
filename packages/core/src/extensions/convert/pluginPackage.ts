/** Puts the parts of a plug-in where extensions have theirs. Works on a copy of our own. */
import { cp, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { stringify } from 'yaml';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { listFolderTree } from '../../utils/files/folderTree.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';
import { normalizeContent } from '../../utils/text/sanitizeText.ts';
import { convertClaudeAgentConfig, convertClaudeToTarnConfig } from './claude.ts';
import { convertClaudeCommand, convertClaudeSkill } from './claudeTexts.ts';
import { readHooksFile, resolveMcpServers, resolvePluginRelativeFile } from './pluginFiles.ts';

type Members = Record<string, unknown>;

export interface PluginSource {
  /** As the messages name it. */
  product: 'Claude' | 'Vellic';
  /** The manifest of the plug-in, or what a marketplace says in its place. */
  manifest: Members;
  /** The manifest lists all parts there are: the folder may hold those of other plug-ins. */
  isCompleteList?: boolean;
}

/** Gives the manifest of the extension. */
export async function buildPluginPackage(
  folder: string,
  { product, manifest, isCompleteList = false }: PluginSource,
): Promise<Members> {
  const mcpServers = await resolveMcpServers(folder, manifest['mcpServers'], product);
  for (const kind of PARTS) await placeParts(folder, kind, manifest[kind], isCompleteList);
  await convertAgents(join(folder, 'agents'));
  await convertTexts(join(folder, 'commands'), convertClaudeCommand);
  await convertTexts(join(folder, 'skills'), (text, file) =>
    convertClaudeSkill(text, relative(dirname(file), folder).replaceAll(sep, '/') || '.'),
  );
  const declared = manifest['hooks'];
  const hooks = isRecord(declared) ? declared : readHooksFile(folder, declared);
  const config = convertClaudeToTarnConfig({ ...manifest, mcpServers, hooks });
  const languages = resolvePluginRelativeFile(folder, '.lsp.json');
  if (config['lspServers'] === undefined && languages && (await isFile(languages))) {
    config['lspServers'] = '.lsp.json';
  }
  return config;
}

const PARTS = ['skills', 'commands', 'agents'] as const;

async function placeParts(
  folder: string,
  kind: (typeof PARTS)[number],
  named: unknown,
  isCompleteList: boolean,
): Promise<void> {
  const paths = [named ?? []].flat().filter(path => typeof path === 'string');
  if (paths.length === 0) return;
  const usual = join(folder, kind);
  const collected = join(folder, `.${kind}-parts`);
  for (const path of paths) {
    const from = resolvePluginRelativeFile(folder, path);
    const status = from && (await stat(from).catch(() => undefined));
    if (!from || !status || from === folder) continue;
    // A folder of skills or commands, a single skill, or a single file.
    const holdsMany = status.isDirectory() && !(await isFile(join(from, 'SKILL.md')));
    const to = holdsMany ? collected : join(collected, basename(from));
    await cp(from, to, { recursive: true });
  }
  if (!(await stat(collected).catch(() => undefined))) return;
  if (isCompleteList) await rm(usual, { recursive: true, force: true });
  else if (await stat(usual).catch(() => undefined)) {
    await cp(collected, usual, { recursive: true });
    return rm(collected, { recursive: true });
  }
  await rename(collected, usual);
}

/** One that can't be read stays as it is: it is left out when the extension is loaded. */
async function convertAgents(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter(it => it.endsWith('.md'))) {
    const file = join(folder, name);
    try {
      const { frontMatter, body } = splitFrontMatter(
        normalizeContent(await readFile(file, 'utf8')),
      );
      const header = parseFrontMatter(frontMatter ?? '');
      const agent = convertClaudeAgentConfig({ name: basename(name, '.md'), ...header });
      await writeFile(file, `---\n${stringify(agent, { lineWidth: 0 })}---\n\n${body.trim()}\n`);
    } catch (error) {
      log.warn(`The agent ${name} could not be converted:`, error);
    }
  }
}

/** Where nothing is to be translated, a file stays as it is. */
async function convertTexts(
  folder: string,
  convert: (text: string, file: string) => string,
): Promise<void> {
  const entries = await listFolderTree(folder).catch(() => []);
  for (const entry of entries) {
    if (!entry.isFile() || !entry.name.endsWith('.md')) continue;
    const file = join(entry.parentPath, entry.name);
    const text = await readFile(file, 'utf8');
    const converted = convert(text, file);
    if (converted !== text) await writeFile(file, converted);
  }
}

async function isFile(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined))?.isFile() ?? false;
}

export async function readPluginManifest(folder: string, path: string): Promise<Members> {
  const file = resolvePluginRelativeFile(folder, path);
  const value: unknown = file && JSON.parse(await readFile(file, 'utf8'));
  if (isRecord(value)) return value;
  throw new Error(`${path} holds no manifest.`);
}

const log = createDebugLogger('EXTENSIONS');
