/** The config of an agent that may do nothing but write skills. */
import { lstatSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import type { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { canonicalizePath } from '../../permissions/canonicalPaths.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import type { PermissionCheckContext } from '../../permissions/ruleMatchers.ts';
import type { PermissionDecision } from '../../permissions/ruleParser.ts';
import { isManagedDirectoryName, parseAutoSkillName } from '../../skills/curator/managedSkills.ts';
import { SKILL_FILE_NAME } from '../../skills/skillConfig.ts';
import { getArchivedSkillsRoot } from '../../skills/skillPaths.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';
import { mergePermissionDecision } from './memoryPathDecisions.ts';
import { createHiddenConfig, holdsSecret } from './memoryScopedConfig.ts';
import { MEMORY_WRITE_TOOLS } from './writtenScopes.ts';

/** `skillsFolder` is the copy that the agent works on. */
export function createSkillScopedConfig(config: Config, skillsFolder: string): Config {
  const projectRoot = config.getProjectRoot();
  const parent = config.getPermissionManager() ?? new PermissionManager(config);
  // Inherits by prototype from the user's own manager, so each method that isn't replaced below
  // still works as it did there, while the parent itself stays unchanged for the rest of the
  // session.
  const scoped: PermissionManager = Object.create(parent);
  Object.assign(scoped, {
    // Yes even when the user has no rule at all, because the limits of judgeCall hold for each
    // call and don't come from rules.
    hasRelevantRules: () => true,
    async evaluate(context: PermissionCheckContext) {
      const decision = judgeCall(context, projectRoot, skillsFolder);
      // A denial is final and the parent isn't asked. Only what judgeCall allows goes on to be
      // merged with the user's rules.
      if (decision === 'deny') return 'deny';
      // A file that the user wants to be asked about is none for an agent that can't ask.
      const bypassBaseAskForScopedPaths = MEMORY_WRITE_TOOLS.has(context.toolName);
      return mergePermissionDecision(decision, await parent.evaluate(context), {
        bypassBaseAskForScopedPaths,
      });
    },
    // A rule of the user is named first. The text made here is the fallback for a call that no
    // such rule denies.
    findMatchingDenyRule: (context: PermissionCheckContext) =>
      parent.findMatchingDenyRule(context) ?? getScopedDenyRule(context, skillsFolder),
  } satisfies Partial<PermissionManager>);
  return deriveConfig<Config>(createHiddenConfig(config), { getPermissionManager: () => scoped });
}

function judgeCall(
  context: PermissionCheckContext,
  projectRoot: string,
  skillsFolder: string,
): PermissionDecision {
  const { toolName, filePath } = context;
  const file = filePath && canonicalizePath(resolve(filePath));
  // Without a path there is nothing to hold against a root, so a call that names no file is
  // refused whatever its tool.
  if (!file) return 'deny';
  switch (toolName) {
    case ToolNames.READ_FILE:
    case ToolNames.LIST_DIRECTORY:
      // Reading reaches the whole project, not just the skills folder, while writing below is held
      // to the latter.
      return isWithinRoot(file, canonicalizePath(projectRoot) ?? projectRoot) ? 'allow' : 'deny';
    case ToolNames.EDIT:
    case ToolNames.WRITE_FILE: {
      const root = canonicalizePath(skillsFolder) ?? skillsFolder;
      // With the root `/s`, `/s/foo/a/b.md` gives the name `foo` and two inner parts. `/s/foo`
      // alone leaves no inner part and is refused, so a file can't take the place of a skill's
      // folder.
      const [name = '', ...inside] = relative(root, file).split(sep);
      const isOwn = isWithinRoot(file, root) && isManagedDirectoryName(name) && inside.length > 0;
      if (!isOwn || holdsSecret(context)) return 'deny';
      // An edit needs a SKILL.md that marks the skill as an automatic one; a missing file gives
      // undefined and is refused too. A write needs a free path and a folder name that no archived
      // skill holds. The `x` only stands for a file, because the check takes the name of its
      // parent folder.
      const isAllowed =
        toolName === ToolNames.EDIT
          ? hasAutoSkillSource(join(root, name, SKILL_FILE_NAME)) === true
          : !isTaken(file) && !isArchivedSkillDirectoryReserved(join(root, name, 'x'), projectRoot);
      return isAllowed ? 'allow' : 'deny';
    }
    default:
      return 'deny';
  }
}

/**
 * Goes by the tool name alone and repeats none of the checks in judgeCall, so its text explains a
 * denial but doesn't prove one.
 */
function getScopedDenyRule(
  { toolName }: PermissionCheckContext,
  skillsFolder: string,
): string | undefined {
  switch (toolName) {
    case ToolNames.EDIT:
      return `ManagedSkillReview(edit: only within ${skillsFolder} and only on skills with 'source: auto-skill' in frontmatter)`;
    case ToolNames.WRITE_FILE:
      return `ManagedSkillReview(write_file: only within ${skillsFolder} and only to a path that does not yet exist — use a different skill name like \`<name>-2\`, or use \`edit\` to update an existing auto-skill)`;
    default:
      return undefined;
  }
}

/** Nothing when there is no such file. */
export function hasAutoSkillSource(filePath: string): boolean | undefined {
  try {
    return parseAutoSkillName(readRegularText(filePath)) !== undefined;
  } catch (error) {
    // Only a missing file gives undefined. Any other failure to read it counts as not being an
    // automatic skill.
    return hasErrorCode(error, 'ENOENT') ? undefined : false;
  }
}

/** A skill that was put away must not meet another one when it comes back. */
export function isArchivedSkillDirectoryReserved(filePath: string, projectRoot: string): boolean {
  // Only the folder's name counts: `/s/foo/SKILL.md` asks whether `foo` is taken in the archive.
  return isTaken(join(getArchivedSkillsRoot(projectRoot), basename(dirname(filePath))));
}

/** Also by a link that leads nowhere, and when that can't be found out. */
function isTaken(path: string): boolean {
  try {
    // lstat looks at the link itself, where stat would follow it and miss a dangling one. A
    // missing path gives undefined here instead of an error.
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}
