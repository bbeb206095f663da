/** Decides on one call of git. */

import { isWithinRoot } from '@tarn-code/core/utils/paths/pathContainment';
import { realpathNearestExistingAsync } from '@tarn-code/core/utils/paths/symlinks';
import {
  denyOutsideDiscoveredRepository,
  exists,
  type GuardContext,
  type Refusal,
  refuseOutside,
  refuseUnresolved,
  resolveGitDirRepository,
  resolvePhysicalPath,
} from './gitRepositories.ts';
import {
  executableBaseName,
  joinArgvTexts,
  type Relocation,
  type RelocationState,
  type Run,
  recordChdirValue,
} from './shellRuns.ts';
import { cloneShellState, enterFolders } from './shellState.ts';
import type { RunContext } from './simpleCommands.ts';

/** They use no repository that is there already. */
const WITHOUT_REPOSITORY = /^(?:version|help|clone)$/;
/** They start commands that their arguments name. */
const STARTS_COMMANDS = /^(?:submodule|bisect|rebase|filter-branch|difftool|mergetool)$/;
/** Settings by which git finds another repository, or runs another command than the one named. */
const MOVING_SETTING = /^(?:core\.worktree|alias\.|include|\$)/i;

export async function judgeGitCommand(
  run: Run,
  outer: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  const { state, reading } = context;
  const moved = { ...outer, relocations: [...outer.relocations], folders: [...outer.folders] };
  const subcommand = readGitOptions(run, moved);
  const name = run[subcommand]?.text ?? 'help';
  if (!moved.unresolved && WITHOUT_REPOSITORY.test(name)) return undefined;

  const place = await enterFolders(state.place, moved.folders);
  const hasMoved = place.folders.some(folder => folder !== reading.start);
  if (moved.unresolved || place.isUnknown || (hasMoved && state.isMisleading)) {
    return refuseUnresolved(joinArgvTexts(run));
  }
  for (const folder of place.folders) {
    for (const relocation of moved.relocations) {
      const refusal = await denyRelocation(relocation, folder, reading);
      if (refusal) return refusal;
    }
    const refusal = await denyOutsideDiscoveredRepository(folder, reading);
    if (refusal) return refusal;
  }
  return STARTS_COMMANDS.test(name)
    ? readStartedCommands(run.slice(subcommand + 1), outer, {
        ...context,
        state: { ...cloneShellState(state), place },
      })
    : undefined;
}

/** Gives the place of the subcommand. */
function readGitOptions(run: Run, state: RelocationState): number {
  let index = 1;
  for (; index < run.length; index++) {
    const word = run[index]!;
    const [option = '', value] = splitOption(word.text);
    const isPath = /^--(?:git-dir|work-tree)$/.test(option);
    // Whatever is computed here may hold any option.
    if (word.dynamic && !(value !== undefined && !isPath)) state.unresolved = true;
    if (!word.text.startsWith('-')) return index;
    if (option === '-C') recordChdirValue(run[++index], state);
    else if (isPath) {
      const given = value === undefined ? run[++index] : { ...word, text: value };
      if (!given || given.dynamic) state.unresolved = true;
      else {
        const kind = option === '--git-dir' ? 'git-dir' : 'work-tree';
        state.relocations.push({ target: given.text, kind });
      }
    } else if (option === '-c' || option === '--config-env') {
      const setting = value ?? run[++index]?.text ?? '';
      if (MOVING_SETTING.test(setting)) state.unresolved = true;
    } else if (option === '--exec-path' && value !== undefined) state.unresolved = true;
    else if (/^--(?:namespace|super-prefix|attr-source)$/.test(option) && value === undefined)
      index++;
  }
  return index;
}

function splitOption(text: string): [option: string, value?: string] {
  const [, option, value] = /^(--[\w-]+)=(.*)$/s.exec(text) ?? [];
  return option === undefined || value === undefined ? [text] : [option, value];
}

async function denyRelocation(
  { target, kind }: Relocation,
  folder: string,
  { canonicalEffectiveCwd }: GuardContext,
): Promise<Refusal | undefined> {
  const path = await resolvePhysicalPath(folder, target);
  try {
    const isThere = kind === 'git-dir' && (await exists(path));
    const owner = isThere ? await resolveGitDirRepository(path) : path;
    const repository = await realpathNearestExistingAsync(owner);
    return isWithinRoot(repository, canonicalEffectiveCwd) ? undefined : refuseOutside(repository);
  } catch {
    return refuseUnresolved(path);
  }
}

async function readStartedCommands(
  args: Run,
  moved: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  const git = args.findIndex(word => executableBaseName(word) === 'git');
  if (git >= 0) return judgeGitCommand(args.slice(git), moved, context);
  for (const { text } of args.filter(word => /\s/.test(word.text))) {
    const { state, reading, depth, readLine } = context;
    const refusal = await readLine(text, cloneShellState(state), reading, depth + 1);
    if (refusal) return refusal;
  }
  return undefined;
}
