/** Decides on one call of git. */

import { readGitCall } from '@tarn-code/core/shell/lines/gitOptions';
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

/**
 * Folders named by options are entered first, then each folder where the shell may be is tested.
 * For `git -C /r push` the place becomes /r, and the repository found there must lie within the
 * workspace. Undefined means no objection.
 */
export async function judgeGitCommand(
  run: Run,
  outer: RelocationState,
  context: RunContext,
): Promise<Refusal | undefined> {
  const { state, reading } = context;
  // The lists are copied because the options of this git are pushed onto them, while `outer` is
  // still needed unchanged for commands that this one starts.
  const moved = { ...outer, relocations: [...outer.relocations], folders: [...outer.folders] };
  const subcommand = readGitOptions(run, moved);
  // With no subcommand, as in `git --version`, the name becomes `help`, which the next line lets
  // run from whatever folder.
  const name = run[subcommand]?.text ?? 'help';
  if (!moved.unresolved && WITHOUT_REPOSITORY.test(name)) return undefined;

  const place = await enterFolders(state.place, moved.folders);
  // Misleading links or variables matter only when git has left the start folder, so a plain `git
  // status` there still passes this test.
  const hasMoved = place.folders.some(folder => folder !== reading.start);
  if (moved.unresolved || place.isUnknown || (hasMoved && state.isMisleading)) {
    return refuseUnresolved(joinArgvTexts(run));
  }
  for (const folder of place.folders) {
    // Relocations are relative to the folder that `-C` leads to, so each is tried from every
    // folder entered.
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
  const args = run.slice(1);
  const { options, subcommand } = readGitCall(args.map(({ text }) => text));
  for (const { name, value, index } of options) {
    const word = args[index];
    const isPath = /^--(?:git-dir|work-tree)$/.test(name);
    if (name === '-C') recordChdirValue(word, state);
    else if (isPath) {
      if (!word || value === undefined || word.dynamic) state.unresolved = true;
      else {
        const kind = name === '--git-dir' ? 'git-dir' : 'work-tree';
        state.relocations.push({ target: value, kind });
      }
    } else if (name === '-c' || name === '--config-env') {
      // `user.name=x` passes, but `core.worktree=/r`, an alias, an include or a value that begins
      // with `$` makes the call unresolved.
      if (MOVING_SETTING.test(value ?? '')) state.unresolved = true;
    } else if (name === '--exec-path' && value !== undefined) state.unresolved = true;
    // Whatever is computed here may hold any option.
    else if (word?.dynamic && value === undefined) state.unresolved = true;
  }
  if (args[subcommand]?.dynamic) state.unresolved = true;
  return subcommand + 1;
}

async function denyRelocation(
  { target, kind }: Relocation,
  folder: string,
  { canonicalEffectiveCwd }: GuardContext,
): Promise<Refusal | undefined> {
  const path = await resolvePhysicalPath(folder, target);
  try {
    // A work tree, or a git directory that isn't there, is judged by its own path. An existing git
    // directory is traced to its owner, so /r/.git gives /r. Errors on the way, such as an
    // unrecognized gitfile, end as a refusal.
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
  // When no word is git itself, an argument with white space may be a whole command line, like the
  // one behind `rebase -x`. A fresh clone for each keeps a `cd` in one from moving the next.
  for (const { text } of args.filter(word => /\s/.test(word.text))) {
    const { state, reading, depth, readLine } = context;
    const refusal = await readLine(text, cloneShellState(state), reading, depth + 1);
    if (refusal) return refusal;
  }
  return undefined;
}
