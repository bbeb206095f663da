import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import type { SessionValues } from '../../config/values.ts';
import type { ExtensionRecord } from '../../extensions/extensionRecord.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { getBuiltinAgents } from './builtinAgents.ts';
import { parseSubagent } from './definitionFile.ts';
import type { SubagentConfig, SubagentLevel } from './subagentConfig.ts';

type ManagerHost = Pick<SessionValues, 'getAgentsSettings'> & {
  getProjectRoot(): string;
  isSafeMode(): boolean;
  isTrustedFolder(): boolean | undefined;
  getActiveExtensions(): ReadonlyArray<Pick<ExtensionRecord, 'agents'>>;
};

/**
 * Finds the agents that the model can start. A project's stand above the user's, those above what
 * extensions bring, and ours come last.
 */
export class SubagentManager {
  private readonly config: ManagerHost;
  private cache: Promise<SubagentConfig[]> | undefined;

  constructor(config: ManagerHost) {
    this.config = config;
  }

  /** Each name once: the one that counts. */
  listSubagents({ force = false } = {}): Promise<SubagentConfig[]> {
    if (force) this.cache = undefined;
    this.cache ??= this.load();
    return this.cache;
  }

  async findSubagentByName(name: string): Promise<SubagentConfig | undefined> {
    const agents = await this.listSubagents();
    const wanted = name.toLowerCase();
    return (
      agents.find(agent => agent.name === name) ??
      agents.find(agent => agent.name.toLowerCase() === wanted)
    );
  }

  /** Writes a new definition. Nothing that is there already is replaced. */
  async createSubagent(
    draft: Pick<SubagentConfig, 'name' | 'description' | 'systemPrompt'>,
    level: 'project' | 'user',
  ): Promise<void> {
    const { name, description, systemPrompt } = draft;
    assertSafePathSegment(name);
    const file = path.join(this.getFolder(level), `${name}.md`);
    // A JSON string is one of YAML too.
    const header = `name: ${name}\ndescription: ${JSON.stringify(description)}`;
    const text = `---\n${header}\n---\n\n${systemPrompt.trim()}\n`;
    // What could not be read again is not written.
    parseSubagent(text, file, level);
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, text, { flag: 'wx' });
    this.cache = undefined;
  }

  async deleteSubagent({ name, level, filePath }: SubagentConfig): Promise<void> {
    if (level === 'builtin') throw new Error(`The agent "${name}" comes with the program.`);
    if (level === 'extension') throw new Error(`The agent "${name}" comes with an extension.`);
    await rm(filePath);
    this.cache = undefined;
  }

  private getFolder(level: 'project' | 'user'): string {
    const parent =
      level === 'user'
        ? Storage.getGlobalTarnDir()
        : path.join(this.config.getProjectRoot(), '.tarn');
    return path.join(parent, FOLDER);
  }

  private async load(): Promise<SubagentConfig[]> {
    const found = new Map<string, SubagentConfig>();
    const folders: Array<[SubagentLevel, string]> = this.config.isSafeMode()
      ? []
      : [
          ['project', this.getFolder('project')],
          ['user', this.getFolder('user')],
        ];
    const agents = (
      await Promise.all(folders.map(([level, folder]) => readFolder(folder, level)))
    ).flat();
    agents.push(
      ...this.config.getActiveExtensions().flatMap(({ agents: brought = [] }) => brought),
    );
    agents.push(...getBuiltinAgents().map(agent => this.applyBuiltinSettings(agent)));
    // Nobody's agent may be replaced by one of a project that the user has not looked at.
    if (this.config.isTrustedFolder() !== true) {
      agents.sort((a, b) => Number(a.level === 'project') - Number(b.level === 'project'));
    }
    for (const agent of agents) if (!found.has(agent.name)) found.set(agent.name, agent);
    return [...found.values()];
  }

  private applyBuiltinSettings(agent: SubagentConfig): SubagentConfig {
    const model = this.config.getAgentsSettings().builtin?.exploreModel?.trim();
    return agent.name === 'Explore' && model ? { ...agent, model } : agent;
  }
}

const FOLDER = 'agents';

/** One bad file costs only itself. */
async function readFolder(folder: string, level: SubagentLevel): Promise<SubagentConfig[]> {
  const names = await readdir(folder).catch(() => []);
  return names
    .filter(name => name.endsWith('.md'))
    .sort()
    .flatMap(name => {
      const file = path.join(folder, name);
      try {
        return [parseSubagent(readRegularText(file), file, level)];
      } catch (error) {
        logger.warn(`The agent in ${file} is left out:`, error);
        return [];
      }
    });
}

const logger = createDebugLogger('SUBAGENTS');
