import { createHash } from 'node:crypto';
import { basename, dirname, join, resolve } from 'node:path';
import { FatalConfigError } from '../../utils/errors/fatalErrors.ts';
import { foldCase } from '../../utils/paths/paths.ts';
import { assertSafePathSegment } from '../../utils/paths/safeSegment.ts';
import { realpathNearestExisting } from '../../utils/paths/symlinks.ts';
import { adoptDirectory, assertAuditLandingIsOutsideRepo } from './auditLanding.ts';
import { resolvePath, resolveTarnHome, TARN_DIR } from './homeFolder.ts';
import {
  assertPathWithinDirectory,
  isPathWithinDirectory,
  resolvePathThroughExistingAncestor,
} from './pathContainment.ts';
import {
  getRuntimeBaseDir,
  resolveRuntimeBaseDir,
  runWithResolvedRuntimeBaseDir,
  runWithRuntimeBaseDir,
  setRuntimeBaseDir,
} from './runtimeBaseDir.ts';

/**
 * Knows where every file of the system lies. The class answers for the user, an instance for one
 * project. Nothing is kept: each call reads the environment and the current flow afresh.
 */
export class Storage {
  private readonly projectRoot: string;
  private readonly runtimeBaseDir: string | undefined;
  private readonly definitionsRoot: string;

  /**
   * `definitionsRoot`: the folder whose commands, agents and workflows count, for a session that works in
   * another one than that of its project.
   */
  constructor(projectRoot: string, runtimeBaseDir?: string, definitionsRoot = projectRoot) {
    this.projectRoot = projectRoot;
    this.runtimeBaseDir = runtimeBaseDir;
    this.definitionsRoot = definitionsRoot;
  }

  static getGlobalTarnDir(): string {
    return resolveTarnHome();
  }

  static readonly getRuntimeBaseDir = getRuntimeBaseDir;
  static readonly setRuntimeBaseDir = setRuntimeBaseDir;
  static readonly resolveRuntimeBaseDir = resolveRuntimeBaseDir;
  static readonly runWithResolvedRuntimeBaseDir = runWithResolvedRuntimeBaseDir;
  static readonly runWithRuntimeBaseDir = runWithRuntimeBaseDir;

  static readonly resolvePath = resolvePath;
  static readonly resolvePathThroughExistingAncestor = resolvePathThroughExistingAncestor;
  static readonly isPathWithinDirectory = isPathWithinDirectory;
  static readonly assertPathWithinDirectory = assertPathWithinDirectory;
  static readonly adoptDirectory = adoptDirectory;
  static readonly assertAuditLandingIsOutsideRepo = assertAuditLandingIsOutsideRepo;

  static getPlansDir(projectRoot?: string, configuredDirectory?: string): string {
    const configured = configuredDirectory?.trim();
    if (!configured) return join(resolveTarnHome(), 'plans');
    if (!projectRoot) {
      throw new FatalConfigError('projectRoot is required when plansDirectory is configured.');
    }
    const root = resolve(projectRoot);
    const plansDir = resolvePath(configured, root);
    assertPathWithinDirectory(
      plansDir,
      root,
      'plansDirectory must resolve within the project root.',
    );
    return plansDir;
  }

  static getUserCommandsDir(): string {
    return join(resolveTarnHome(), 'commands');
  }

  static getUserExtensionsDir(): string {
    return join(resolveTarnHome(), 'extensions');
  }

  static getUserWorkflowsDir(): string {
    return join(resolveTarnHome(), 'workflows');
  }

  /** Holds what the agent remembers, for all projects, and nothing else: it is searched unasked. */
  static getMemoriesDir(): string {
    return join(resolveTarnHome(), 'memories');
  }

  /** Holds the folders of conversations that have no project, one for each. */
  static getConversationRoot(): string {
    return join(Storage.getConversationsDir(), 'folders');
  }

  /** The folders and what the daemon notes about them. */
  static getConversationsDir(): string {
    return join(resolveTarnHome(), 'conversations');
  }

  /** Where the companions of editors leave their connection files. */
  static getGlobalIdeDir(): string {
    return join(resolveTarnHome(), 'ide');
  }

  static getGlobalTempDir(): string {
    return join(getRuntimeBaseDir(), 'tmp');
  }

  static getGlobalDebugDir(): string {
    return join(getRuntimeBaseDir(), 'debug');
  }

  static getDebugLogPath(sessionId: string): string {
    return join(Storage.getGlobalDebugDir(), `${toFileName(sessionId)}.log`);
  }

  getProjectRoot(): string {
    return this.projectRoot;
  }

  getRuntimeBaseDir(): string {
    return this.runtimeBaseDir ?? getRuntimeBaseDir();
  }

  /** The project's folder in the per-user store; sessions lie in its `chats`. */
  getProjectDir(): string {
    const owner = findOwnerOfSessions(this.projectRoot);
    return join(this.getRuntimeBaseDir(), 'projects', getProjectHash(owner));
  }

  /** The prompts that the user has scheduled for the project. */
  getScheduledTasksPath(): string {
    return join(this.getProjectDir(), 'scheduled_tasks.json');
  }

  getRuntimeStatusPath(sessionId: string): string {
    return join(this.getProjectDir(), 'chats', `${safeSegment(sessionId)}.runtime.json`);
  }

  getProjectTempDir(): string {
    return join(this.getRuntimeBaseDir(), 'tmp', getProjectHash(this.projectRoot));
  }

  getProjectTempCheckpointsDir(): string {
    return join(this.getProjectTempDir(), 'checkpoints');
  }

  getProjectCommandsDir(): string {
    return join(this.definitionsRoot, TARN_DIR, 'commands');
  }

  getProjectAgentsDir(): string {
    return join(this.definitionsRoot, TARN_DIR, 'agents');
  }

  getProjectWorkflowsDir(): string {
    return join(this.definitionsRoot, TARN_DIR, 'workflows');
  }

  getUserSkillsDirs(): string[] {
    return [join(resolveTarnHome(), 'skills')];
  }

  /** Workflow scripts that the system writes, and below it the copies of inline scripts. */
  getGeneratedWorkflowsDir(): string {
    return join(this.getProjectDir(), 'generated-workflows');
  }

  getInlineWorkflowScriptPath(runId: string): string {
    return join(this.getGeneratedWorkflowsDir(), 'inline', `${safeSegment(runId)}.js`);
  }

  getWorkflowRunsDir(): string {
    return join(this.getProjectDir(), 'workflow-runs');
  }

  getWorkflowRunSnapshotPath(runId: string): string {
    return join(this.getWorkflowRunsDir(), `${safeSegment(runId)}.json`);
  }

  getWorkflowRunJournalPath(runId: string): string {
    return join(this.getWorkflowRunsDir(), safeSegment(runId), 'journal.jsonl');
  }
}

/**
 * Conversations that have no project work in a folder each, and are kept together. A terminal in such a
 * folder finds them where the daemon has them.
 */
function findOwnerOfSessions(projectRoot: string): string {
  const above = dirname(resolve(projectRoot));
  const root = Storage.getConversationRoot();
  const isConversation =
    basename(above) === basename(root) && getProjectHash(above) === getProjectHash(root);
  return isConversation ? above : projectRoot;
}

/**
 * The one name under which a project's sessions, memory, checkpoints and reviews are kept. The
 * digest keeps apart what the readable part can't: `/a/b-c` and `/a/b/c`, or two folders `app`.
 */
export function getProjectHash(projectRoot: string): string {
  const path = foldCase(realpathNearestExisting(resolve(projectRoot)));
  return `${reduceName(basename(path)) || 'root'}-${digest(path)}`;
}

/** Whether a folder has a name that only this system gives. */
export function isProjectHash(name: string): boolean {
  return /^[\w.-]{1,40}-[0-9a-f]{12}$/.test(name);
}

/** An id that is no plain file name is reduced; the digest keeps it from meeting another one. */
function toFileName(id: string): string {
  return /^[\w.-]{1,128}$/.test(id) ? id : `${reduceName(id)}-${digest(id)}`;
}

function reduceName(name: string): string {
  return name.replace(/[^\w.-]+/g, '-').slice(0, 40);
}

function digest(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex').slice(0, 12);
}

/** Ids arrive from command lines and models; none may lead out of its folder. */
function safeSegment(id: string): string {
  assertSafePathSegment(id);
  return id;
}
