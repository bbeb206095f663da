/** Changes the skills of a workspace. The agents there follow by the runtime's coordinator. */
import { randomUUID } from 'node:crypto';
import { dirname, join, resolve } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { SkillInstallError } from '@tarn-code/core/skills/install/installRules';
import { installSkillFolder, removeFolder } from '@tarn-code/core/skills/install/skillFolder';
import {
  checkSkillName,
  filesFromSource,
  type SkillSource,
} from '@tarn-code/core/skills/install/skillSources';
import { readSkillsFolder } from '@tarn-code/core/skills/skillFolders';
import { getProjectSkillsRoot } from '@tarn-code/core/skills/skillPaths';
import { expandHomeDir } from '@tarn-code/core/utils/paths/paths';
import { chooseSkillScope, switchSkills } from '../../../slashCommands/shared/skillSwitches.ts';
import type { Reconciliation } from '../../workspaces/reconciliationLeg.ts';
import { runtimeCoordinator } from '../../workspaces/runtimeCoordinator.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { openWorkspaceSettings, persistEntry } from '../settings/persistSettings.ts';
import { localSkillsStatus } from './workspaceSkillsStatus.ts';

export type SkillScope = 'global' | 'workspace';

export interface SkillChange {
  runtime: WorkspaceRuntime;
  name: string;
  scope: SkillScope;
  /** Fails when the workspace was restarted or removed. */
  assertOpen: () => void;
}

/** A refusal of the installer, as an answer. */
export class WorkspaceSkillManagementError extends ServeError {
  override readonly name = 'WorkspaceSkillManagementError';

  static from(error: unknown): unknown {
    if (!(error instanceof SkillInstallError)) return error;
    const { message, status, code } = error;
    return new WorkspaceSkillManagementError(message, { status, code, cause: error });
  }
}

export class WorkspaceSkillNotFoundError extends ServeError {
  override readonly name = 'WorkspaceSkillNotFoundError';
  constructor(skill: string) {
    super(`There is no skill "${skill}" here that could be deleted`, {
      status: 404,
      code: 'skill_not_found',
    });
  }
}

export async function installSkill(change: SkillChange, source: SkillSource) {
  const { runtime, name, scope, assertOpen } = change;
  try {
    const token = process.env['GH_TOKEN'] || process.env['GITHUB_TOKEN'] || undefined;
    const files = await filesFromSource(locateSource(source, runtime), { token });
    checkSkillName(files, name, scope === 'global' ? 'user' : 'project');
    return await inTurn(change, async () => {
      assertOpen();
      const root = getSkillsRoot(runtime, scope);
      const folder = await installSkillFolder({ root, name, assertCanCommit: assertOpen }, files);
      return { name, scope, installedPath: join(folder, 'SKILL.md') };
    });
  } catch (error) {
    throw WorkspaceSkillManagementError.from(error);
  }
}

/** As the user would name a folder in a terminal of the project. */
function locateSource(source: SkillSource, { workspaceCwd }: WorkspaceRuntime): SkillSource {
  return source.type === 'folder'
    ? { ...source, path: resolve(workspaceCwd, expandHomeDir(source.path)) }
    : source;
}

export async function deleteSkill(change: SkillChange) {
  const { runtime, name, scope, assertOpen } = change;
  return await inTurn(change, async () => {
    const root = getSkillsRoot(runtime, scope);
    const { skills } = await readSkillsFolder(root, scope === 'global' ? 'user' : 'project');
    const skill = skills.find(each => each.name === name);
    if (!skill) throw new WorkspaceSkillNotFoundError(name);
    assertOpen();
    await removeFolder(dirname(skill.filePath));
    return { name, scope, deleted: true };
  });
}

function getSkillsRoot({ workspaceCwd }: WorkspaceRuntime, scope: SkillScope): string {
  const [root = ''] = new Storage(workspaceCwd).getUserSkillsDirs();
  return scope === 'global' ? root : getProjectSkillsRoot(workspaceCwd);
}

/** One change of a skill at a time. Others are not held up. */
async function inTurn<Result>(
  { runtime, name, scope }: SkillChange,
  run: () => Promise<Result>,
): Promise<Result> {
  const place = scope === 'global' ? 'global' : `workspace\0${runtime.workspaceCwd}`;
  const key = `${place}\0${name.toLowerCase()}`;
  const before = turns.get(key) ?? Promise.resolve();
  const turn = before.then(run, run);
  const settled = turn.catch(() => {});
  turns.set(key, settled);
  try {
    return await turn;
  } finally {
    if (turns.get(key) === settled) turns.delete(key);
  }
}

const turns = new Map<string, Promise<unknown>>();

/** Agents read the skills of the user as well, so a change there reaches all of them. */
export function reconcileSkills(runtimes: readonly WorkspaceRuntime[]): Reconciliation {
  const outcomes = runtimes.map(runtime => {
    localSkillsStatus(runtime).invalidate(runtime.workspaceCwd);
    return runtime.trusted ? runtimeCoordinator(runtime).reconcileSkillsConfiguration() : undefined;
  });
  return outcomes.includes('reconciling') ? 'reconciling' : 'deferred';
}

/** One write and one refresh, however many there are. */
export async function setSkillsEnabled(
  runtime: WorkspaceRuntime,
  names: readonly string[],
  enabled: boolean,
  assertOpen: () => void,
) {
  const settings = openWorkspaceSettings(runtime);
  const scope = chooseSkillScope(settings, runtime.trusted);
  let changed = false;
  await persistEntry(
    runtime,
    {
      scope,
      path: ['skills', 'disabled'],
      change: present => {
        const disabled = Array.isArray(present) ? present.map(String) : [];
        const next = switchSkills(disabled, names, enabled);
        changed = next.length !== disabled.length || next.some((name, i) => name !== disabled[i]);
        return next;
      },
    },
    assertOpen,
  );
  return {
    id: randomUUID(),
    kind: 'skill_toggle',
    skills: names.map(name => ({ name, enabled })),
    changed,
    activation: changed ? reconcileSkills([runtime]) : ('applied' as const),
    sessionsRefreshed: 0,
    sessionsFailed: 0,
  };
}
