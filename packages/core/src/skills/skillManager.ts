import { mkdir } from 'node:fs/promises';
import { keepForSession } from '../config/sessionState.ts';
import type { Storage } from '../config/storage/storage.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { SessionValues } from '../config/values.ts';
import type { SkillEntry } from '../engine/prompts/skillListing.ts';
import { watchFolders } from '../files/watchFolders.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { explainClosedFile, type ReadingSession } from '../permissions/deniedReads.ts';
import { shippedFolderPath } from '../runtime/shippedFiles.ts';
import { getRealPath } from '../utils/paths/paths.ts';
import { compareNames } from '../utils/text/compareNames.ts';
import { collectAvailableSkillEntries, type SkillUser } from './availableSkills.ts';
import type { SkillSwitches } from './isSkillEnabled.ts';
import { PathActivationRegistry } from './pathActivation.ts';
import { SKILL_LEVELS, type SkillConfig, type SkillError, type SkillLevel } from './skillConfig.ts';
import {
  type FoundSkills,
  listSkillFolders,
  readSkillFiles,
  readSkillsFolder,
} from './skillFolders.ts';
import { getProjectSkillsRoot } from './skillPaths.ts';

export interface SkillManagerHost
  extends SkillSwitches,
    ReadingSession,
    Pick<SessionValues, 'isSafeMode' | 'getBareMode'> {
  getProjectRoot(): string;
  isTrustedFolder(): boolean | undefined;
  getStorage(): Pick<Storage, 'getUserSkillsDirs'>;
  getWorkspaceContext(): Pick<WorkspaceContext, 'onDirectoriesChanged'>;
}

export interface SkillChange {
  /** False when the slash commands are the same, or the caller makes their list anew. */
  reloadsCommands: boolean;
}

/** Finds the skills of a session and keeps them until their files change. */
export class SkillManager {
  static readonly DEBOUNCE_MS = 150;

  private readonly config: SkillManagerHost;
  private readonly bundledRoot: string;
  private cache: SkillCache | undefined;
  private bundled: FoundSkills | undefined;
  private latestRefresh: Promise<void> | undefined;
  private readonly listeners = new Set<(change: SkillChange) => void>();
  private skipsSlashReload = false;
  private isWatching = false;
  private stopCurrentWatchers = () => {};
  private stopFollowingFolder = () => {};
  private refreshTimer: NodeJS.Timeout | undefined;

  constructor(config: SkillManagerHost, bundledRoot = shippedFolderPath('skills/bundled')) {
    this.config = config;
    this.bundledRoot = bundledRoot;
  }

  /** By name. Without a level each name comes once: the skill that counts. */
  async listSkills({ level, force = false }: ListOptions = {}): Promise<readonly SkillConfig[]> {
    if (force) await this.refreshCache();
    else if (!this.isCacheCurrent()) {
      // Another folder, or another verdict about this one, has other folders to watch.
      const refresh = () =>
        this.cache && this.isWatching ? this.refreshWatched() : this.refreshCache();
      await (this.latestRefresh ?? refresh());
    }
    if (level) return this.cache?.found.get(level)?.skills ?? [];
    return this.cache?.skills ?? [];
  }

  /** Nothing before the first skills have been read. */
  getCachedSkills(): readonly SkillConfig[] | undefined {
    return this.cache?.skills;
  }

  async loadSkill(name: string, level?: SkillLevel): Promise<SkillConfig | undefined> {
    return (await this.listSkills(level && { level })).find(skill => skill.name === name);
  }

  /** Why files that should hold skills are left out, by their paths. */
  getParseErrors(): ReadonlyMap<string, SkillError> {
    return new Map([...(this.cache?.found.values() ?? [])].flatMap(({ errors }) => [...errors]));
  }

  /** Reads everything again and tells the listeners. */
  refreshCache({ throwOnError = false } = {}): Promise<void> {
    const projectRoot = this.config.getProjectRoot();
    const isTrusted = this.config.isTrustedFolder();
    const refresh: Promise<void> = this.readAll(throwOnError).then(
      found => {
        // One that was started later knows more.
        if (this.latestRefresh !== refresh) return this.latestRefresh;
        this.latestRefresh = undefined;
        this.cache = createCache(found, projectRoot, isTrusted);
        this.notifyListeners({ reloadsCommands: !this.skipsSlashReload });
        this.skipsSlashReload = false;
      },
      error => {
        if (this.latestRefresh === refresh) this.latestRefresh = undefined;
        throw error;
      },
    );
    this.latestRefresh = refresh;
    return refresh;
  }

  /** For changed settings: which skills are on may be another question now. */
  notifyConfigChanged(): Promise<void> {
    return this.refreshCache();
  }

  suppressNextSlashReload(): void {
    this.skipsSlashReload = true;
  }

  /** Gives back a function that removes the listener. */
  addChangeListener(listener: (change: SkillChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Offers the skills that are made for files which a tool has used. Gives what is new. */
  matchAndActivateByPaths(filePaths: readonly string[]): string[] {
    const names = this.cache?.activation.activate(filePaths, activatedSkills(this.config)) ?? [];
    // The user could start them before.
    if (names.length > 0) this.notifyListeners({ reloadsCommands: false });
    return names;
  }

  /** Whether the skill is for any file, or one of its files has been used. */
  isActivated({ name, paths }: SkillConfig): boolean {
    return !paths || activatedSkills(this.config).has(name);
  }

  /** What the model may load now. */
  collectAvailableSkillEntries(config: SkillUser): Promise<{ entries: SkillEntry[] }> {
    return collectAvailableSkillEntries(this, config);
  }

  /** Settles when changes are noticed from now on. */
  async startWatching(): Promise<void> {
    if (this.isWatching) return;
    if (this.config.getBareMode()) return this.refreshCache();
    this.isWatching = true;
    this.stopFollowingFolder = this.config.getWorkspaceContext().onDirectoriesChanged(() => {
      if (!this.isCacheCurrent()) this.scheduleRefresh();
    });
    await this.ensureUserSkillsDir();
    await this.refreshWatched();
  }

  stopWatching(): void {
    this.isWatching = false;
    clearTimeout(this.refreshTimer);
    this.stopFollowingFolder();
    this.stopCurrentWatchers();
    this.stopCurrentWatchers = () => {};
  }

  private async ensureUserSkillsDir(): Promise<void> {
    for (const folder of this.config.getStorage().getUserSkillsDirs()) {
      await mkdir(folder, { recursive: true }).catch(error =>
        log.warn('Could not create the folder for skills:', error),
      );
    }
  }

  private scheduleRefresh(): void {
    clearTimeout(this.refreshTimer);
    this.refreshTimer = setTimeout(() => {
      this.refreshWatched().catch(error => log.warn('Skills could not be read again:', error));
    }, SkillManager.DEBOUNCE_MS);
    this.refreshTimer.unref();
  }

  /** Watches first: what changes while the files are read brings the next refresh. */
  private async refreshWatched(): Promise<void> {
    const roots = this.getOwnRoots().map(([, root]) => root);
    const stop = await watchFolders('skills', roots, listSkillFolders, () =>
      this.scheduleRefresh(),
    );
    this.stopCurrentWatchers();
    this.stopCurrentWatchers = stop;
    if (!this.isWatching) return stop();
    await this.refreshCache();
  }

  private isCacheCurrent(): boolean {
    return (
      this.cache?.projectRoot === this.config.getProjectRoot() &&
      this.cache.isTrusted === this.config.isTrustedFolder()
    );
  }

  /** After a no to the folder not even its texts reach the model by themselves. */
  private isProjectRead(): boolean {
    return this.config.isTrustedFolder() !== false;
  }

  private notifyListeners(change: SkillChange): void {
    for (const listener of this.listeners) {
      try {
        listener(change);
      } catch (error) {
        log.warn('A listener for changed skills failed:', error);
      }
    }
  }

  private async readAll(throwOnError: boolean): Promise<Map<SkillLevel, FoundSkills>> {
    const found = new Map<SkillLevel, FoundSkills>();
    const add = async (level: SkillLevel, read: () => Promise<FoundSkills>) => {
      try {
        const { skills, errors } = await read();
        const known = found.get(level);
        found.set(level, {
          skills: [...(known?.skills ?? []), ...skills],
          errors: new Map([...(known?.errors ?? []), ...errors]),
        });
      } catch (error) {
        if (throwOnError) throw error;
        log.warn(`Skills of level "${level}" could not be read:`, error);
      }
    };
    const extensions = this.config.isSafeMode() ? [] : this.config.getExtensions();
    await Promise.all([
      ...this.getOwnRoots().map(([level, root]) =>
        add(level, () =>
          readSkillsFolder(root, level, file => explainClosedFile(this.config, file)),
        ),
      ),
      ...extensions
        .filter(({ isActive }) => isActive)
        .map(({ name, skills = [] }) =>
          add('extension', async () => {
            const files = skills.map(({ filePath }) => filePath);
            const result = await readSkillFiles(files, 'extension');
            return {
              ...result,
              skills: result.skills.map(skill => ({ ...skill, extensionName: name })),
            };
          }),
        ),
      add('bundled', () => this.readBundled()),
    ]);
    return found;
  }

  /** Once: they belong to the program, and so stay as they are while it runs. */
  private async readBundled(): Promise<FoundSkills> {
    this.bundled ??= await readSkillsFolder(this.bundledRoot, 'bundled');
    return this.bundled;
  }

  /** What the user and the project have added. In the home folder both are the same. */
  private getOwnRoots(): Array<[SkillLevel, string]> {
    if (this.config.isSafeMode()) return [];
    const ofUser = this.config.getStorage().getUserSkillsDirs();
    const ofProject = getProjectSkillsRoot(this.config.getProjectRoot());
    const isOwn = ofUser.some(folder => getRealPath(folder) === getRealPath(ofProject));
    return [
      ...(isOwn || !this.isProjectRead()
        ? []
        : [['project', ofProject] satisfies [SkillLevel, string]]),
      ...ofUser.map((folder): [SkillLevel, string] => ['user', folder]),
    ];
  }
}

interface ListOptions {
  level?: SkillLevel;
  force?: boolean;
}

interface SkillCache {
  projectRoot: string;
  /** What the user thinks of the folder. */
  isTrusted: boolean | undefined;
  found: ReadonlyMap<SkillLevel, FoundSkills>;
  /** Each name once. */
  skills: readonly SkillConfig[];
  activation: PathActivationRegistry;
}

function createCache(
  found: Map<SkillLevel, FoundSkills>,
  projectRoot: string,
  isTrusted: boolean | undefined,
): SkillCache {
  const byName = new Map<string, SkillConfig>();
  // In a fresh clone `/review` has to be the user's own, and not what a stranger has put in its place.
  const levels = mayRunProjectCode(isTrusted)
    ? SKILL_LEVELS
    : [...SKILL_LEVELS.filter(level => level !== 'project'), 'project' as const];
  for (const level of levels) {
    for (const skill of found.get(level)?.skills ?? []) {
      if (byName.has(skill.name))
        log.debug(`${skill.filePath} is hidden by another "${skill.name}"`);
      else byName.set(skill.name, skill);
    }
  }
  const skills = [...byName.values()].sort((a, b) => compareNames(a.name, b.name));
  return {
    projectRoot,
    isTrusted,
    found,
    skills,
    activation: new PathActivationRegistry(skills, projectRoot),
  };
}

/** Names of the skills whose files have been used in this session. */
const activatedSkills = keepForSession(() => new Set<string>());

const log = createDebugLogger('SKILLS');
