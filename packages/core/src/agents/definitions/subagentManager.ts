/*
 * Collects agent definitions from the session, the project, the user, extensions and the built-in
 * table, and decides which one counts for a name. Files are read once into a cached promise; trust
 * and precedence are applied at each listing, so a change of trust needs no new reading. Creating,
 * updating and deleting go to the file first and then through `refreshCache`, which tells the
 * listeners when the loaded agents differ.
 */
import { access, mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { Storage } from '../../config/storage/storage.ts';
import type { SessionValues } from '../../config/values.ts';
import type { ExtensionRecord } from '../../extensions/extensionRecord.ts';
import { changeTextFile } from '../../files/changeTextFile.ts';
import { explainClosedFile, type ReadingSession } from '../../permissions/deniedReads.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { findUnknownTools } from '../runtime/toolSurface.ts';
import { getBuiltinAgents } from './builtinAgents.ts';
import { formatSubagent, parseSubagent, type SubagentFields } from './definitionFile.ts';
import { readSubagentFolder } from './definitionFolder.ts';
import type { SubagentConfig, SubagentLevel, WritableLevel } from './subagentConfig.ts';
import { SubagentError } from './subagentError.ts';
import { validateConfig, validateOrThrow } from './subagentValidator.ts';

type ManagerHost = ReadingSession &
  Pick<SessionValues, 'getAgentsSettings'> & {
    /**
     * The host's own list: the manager appends to it and never empties it.
     */
    warnings: string[];
    getProjectRoot(): string;
    isSafeMode(): boolean;
    isTrustedFolder(): boolean | undefined;
    getActiveExtensions(): readonly ExtensionRecord[];
    getToolRegistry(): ToolRegistry | undefined;
  };

/** Where several agents have a name, the first of these levels counts. */
const LEVELS: readonly SubagentLevel[] = ['session', 'project', 'user', 'builtin', 'extension'];

/** Finds the agents that the model can start. */
export class SubagentManager {
  private readonly config: ManagerHost;
  private readonly listeners = new Set<() => unknown>();
  private readonly warnedFiles = new Set<string>();
  /**
   * Holds the promise, not its result, so that callers who come during a load share it. Agents of
   * the session are not in it.
   */
  private cache: Promise<SubagentConfig[]> | undefined;
  private ofSession: readonly SubagentConfig[] = [];

  constructor(config: ManagerHost) {
    this.config = config;
  }

  /** Each name once: the one that counts. */
  async listSubagents(options?: { force?: boolean }): Promise<SubagentConfig[]> {
    const found = new Map<string, SubagentConfig>();
    for (const agent of await this.listAllSubagents(options)) {
      // Relies on the order of `listAllSubagents`: the first of a name is the one that counts.
      // Names are compared exactly, so `a` and `A` both stay.
      if (!found.has(agent.name)) found.set(agent.name, agent);
    }
    return [...found.values()];
  }

  /** Also those that have no effect, because another one has their name. */
  async listAllSubagents({ force = false } = {}): Promise<SubagentConfig[]> {
    // Without a cache the next line loads anyway; refreshing here too would only tell listeners of
    // a first load.
    if (force && this.cache) await this.refreshCache();
    this.cache ??= this.load();
    const agents = [...this.ofSession, ...(await this.cache)].filter(
      // After a no to the folder not even its texts reach the model by themselves.
      ({ level }) => level !== 'project' || this.config.isTrustedFolder() !== false,
    );
    const levels = this.getLevels();
    // `filter` has made a new array, so sorting leaves the cache as it is. The sort is stable:
    // within a level the order of loading stays.
    return agents.sort((a, b) => levels.indexOf(a.level) - levels.indexOf(b.level));
  }

  async findSubagentByName(name: string): Promise<SubagentConfig | undefined> {
    const agents = await this.listSubagents();
    const wanted = name.toLowerCase();
    // The exact name goes first, since two agents may differ only in case. Otherwise the nearest
    // level wins.
    return (
      agents.find(agent => agent.name === name) ??
      agents.find(agent => agent.name.toLowerCase() === wanted)
    );
  }

  /** Reads the files again, and tells the listeners if anything has changed. */
  async refreshCache(): Promise<void> {
    // `undefined` when nothing was loaded yet, which equals no text, so a first load through here
    // is always told.
    const before = JSON.stringify(await this.cache);
    this.cache = this.load();
    if (JSON.stringify(await this.cache) !== before) this.tell();
  }

  /** For hosts that bring agents of their own. They last as long as the window. */
  loadSessionSubagents(agents: readonly SubagentConfig[]): void {
    // All are checked before any is taken: one bad agent throws, and the earlier list stays. A new
    // list replaces the old one, it is not added to it.
    for (const agent of agents) validateOrThrow(agent);
    this.ofSession = agents;
    this.tell();
  }

  /** Gives a function that takes the listener away. */
  addChangeListener(listener: () => unknown): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** The names that a definition may give in place of a model. */
  getAvailableModelGrades(): Record<string, string> {
    const { modelGrades, allowedGrades }: { modelGrades?: unknown; allowedGrades?: unknown } =
      this.config.getAgentsSettings();
    const isMap = typeof modelGrades === 'object' && modelGrades && !Array.isArray(modelGrades);
    // No allowed list means every grade; one that is not an array offers none, so a slip in the
    // settings doesn't open all of them.
    if (!isMap || (allowedGrades !== undefined && !Array.isArray(allowedGrades))) return {};
    // What is not text becomes an empty name, which matches nothing, because grades with an empty
    // name are dropped below.
    const allowed = allowedGrades?.map(grade => (typeof grade === 'string' ? grade.trim() : ''));
    return Object.fromEntries(
      Object.entries(modelGrades).flatMap(([key, model]) => {
        const grade = key.trim();
        const isUsable = grade && typeof model === 'string' && model.trim();
        return isUsable && (allowed?.includes(grade) ?? true) ? [[grade, model.trim()]] : [];
      }),
    );
  }

  // The user's own

  /** Nothing that is there already is replaced. */
  async createSubagent(draft: SubagentFields, level: WritableLevel): Promise<SubagentConfig> {
    const { name } = draft;
    // The name becomes a file name, so one such as `../b` must fail before a path is built from
    // it.
    assertSafePathSegment(name);
    const file = path.join(this.getFolder(level), `${name}.md`);
    const text = formatSubagent(draft);
    // What could not be read again is not written.
    const agent = parseSubagent(text, file, level);
    try {
      await mkdir(path.dirname(file), { recursive: true });
      // `wx` makes the check and the creation one step: a file that appears in the meantime is not
      // overwritten but gives `EEXIST`.
      await writeFile(file, text, { flag: 'wx' });
    } catch (error) {
      if (hasErrorCode(error, 'EEXIST')) {
        throw new SubagentError(`The agent "${name}" exists already.`, 'ALREADY_EXISTS', name);
      }
      throw new SubagentError(getErrorMessage(error), 'FILE_ERROR', name);
    }
    await this.refreshCache();
    // What the parser made of the text, not the draft, so the caller gets what a later load would
    // read.
    return agent;
  }

  async updateSubagent(
    agent: SubagentConfig,
    change: Partial<Omit<SubagentFields, 'name'>>,
  ): Promise<void> {
    assertWritable(agent);
    const { name, level, filePath } = agent;
    // Comes before the change so that a file that is gone is told as `NOT_FOUND`, apart from other
    // trouble with it.
    await access(filePath).catch(error => {
      const code = hasErrorCode(error, 'ENOENT') ? 'NOT_FOUND' : 'FILE_ERROR';
      throw new SubagentError(getErrorMessage(error), code, name);
    });
    await changeTextFile(filePath, earlier => {
      const text = formatSubagent(change, earlier);
      // Called only to throw: a change that makes the definition invalid fails before the new text
      // is handed over.
      parseSubagent(text, filePath, level);
      return text;
    });
    await this.refreshCache();
  }

  async deleteSubagent(agent: SubagentConfig): Promise<void> {
    assertWritable(agent);
    // Without `force` a missing file is an error, which reaches the caller as it came; the cache
    // is then not refreshed.
    await rm(agent.filePath);
    await this.refreshCache();
  }

  // Files

  private getFolder(level: WritableLevel): string {
    return level === 'user'
      ? path.join(Storage.getGlobalTarnDir(), 'agents')
      : new Storage(this.config.getProjectRoot()).getProjectAgentsDir();
  }

  private async load(): Promise<SubagentConfig[]> {
    const { config } = this;
    // Safe mode leaves out the folders only; agents of extensions and built-in ones are still
    // loaded.
    const folders: Array<[SubagentLevel, string]> = config.isSafeMode()
      ? []
      : [
          ['project', this.getFolder('project')],
          ['user', this.getFolder('user')],
        ];
    const found = folders.flatMap(([level, folder]) =>
      readSubagentFolder(
        folder,
        level,
        (file, reason) => this.warnOnce(file, reason),
        file => explainClosedFile(config, file),
      ),
    );
    const brought = config.getActiveExtensions().flatMap(({ agents = [] }) => agents);
    const agents = [...found, ...brought];
    // Built-in agents are not checked, only those that came from files or extensions.
    for (const agent of agents) this.warnAbout(agent);
    return [...agents, ...getBuiltinAgents().map(agent => this.applyBuiltinSettings(agent))];
  }

  /** An agent of a project that the user does not trust yet replaces no other one. */
  private getLevels(): readonly SubagentLevel[] {
    if (this.config.isTrustedFolder() === true) return LEVELS;
    // Reached when the user has not decided, or has said no; in the second case the listing has
    // already dropped the project's agents. With the level at the end, a project's `a` counts only
    // if nobody else has an `a`.
    return [...LEVELS.filter(level => level !== 'project'), 'project'];
  }

  private applyBuiltinSettings(agent: SubagentConfig): SubagentConfig {
    const model: unknown = this.config.getAgentsSettings().builtin?.exploreModel;
    // Only `Explore` has this setting. A blank or a value that is not text leaves the agent as it
    // is.
    const isGiven = agent.name === 'Explore' && typeof model === 'string' && model.trim();
    return isGiven ? { ...agent, model: model.trim() } : agent;
  }

  /** Of each file once, also when it is read again and again. */
  private warnAbout(agent: SubagentConfig): void {
    const { name, filePath } = agent;
    const { warnings } = validateConfig(agent);
    // Without a registry nothing is known about tools, so none is called unknown.
    const available = this.config.getToolRegistry()?.getAllToolNames();
    // Those of servers come later.
    const unknown = available
      ? findUnknownTools(agent, available).filter(tool => !tool.startsWith('mcp__'))
      : [];
    if (unknown.length > 0) warnings.push(`no tool is called ${unknown.join(', ')}`);
    if (warnings.length > 0) {
      this.warnOnce(filePath, `Agent "${name}" (${filePath}): ${warnings.join('; ')}.`);
    }
  }

  private warnOnce(filePath: string, text: string): void {
    // The file alone is the key, so once it has been warned about, a different fault found later
    // in the same file adds nothing.
    if (this.warnedFiles.has(filePath)) return;
    this.warnedFiles.add(filePath);
    this.config.warnings.push(text);
  }

  private tell(): void {
    // Goes over a copy, so a listener may remove itself or add others during the round. Promises
    // they return are not waited for.
    for (const listener of [...this.listeners]) listener();
  }
}

/**
 * Lets through the two levels that have a folder of their own here; agents of the session, of
 * extensions and built-in ones are refused before any file is touched.
 */
function assertWritable({ name, level }: SubagentConfig): void {
  if (level === 'project' || level === 'user') return;
  const message = `The agent "${name}" can't be changed: its level is ${level}.`;
  throw new SubagentError(message, 'INVALID_CONFIG', name);
}
