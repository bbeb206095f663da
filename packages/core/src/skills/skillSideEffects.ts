/** What a skill brings along beside its text. It lasts as long as the session. */
import { dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Storage } from '../config/storage/storage.ts';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import type { HookEventName } from '../hooks/hookTypes.ts';
import type { SessionHooksManager } from '../hooks/sessionHooksManager.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { isDangerousAllowRule } from '../permissions/dangerousRules.ts';
import type { PermissionManager } from '../permissions/permissionManager.ts';
import { coversEveryCall } from '../permissions/ruleMatchers.ts';
import { EDIT_TOOLS, parseRule } from '../permissions/ruleParser.ts';
import { applySkillAllowedTools } from '../permissions/skillRules.ts';
import type { SkillConfig, SkillHookMatcher } from './skillConfig.ts';

export interface SideEffectsHost {
  getSessionId(): string;
  getStorage(): Pick<Storage, 'getProjectDir'>;
  isTrustedFolder(): boolean | undefined;
  getPermissionManager(): Pick<PermissionManager, 'addSessionRule'> | undefined;
  getHookSystem(): { getSessionHooksManager(): SessionHooksManager } | undefined;
}

/** Only for a skill that is really used: its tools are allowed and its hooks run from then on. */
export function applySkillSideEffects(config: SideEffectsHost, skill: SkillConfig): void {
  if (!mayHaveSideEffects(config, skill)) return;
  const { allowedTools = [], level } = skill;
  const manager = config.getPermissionManager();
  if (manager) {
    applySkillAllowedTools(manager, allowedTools, {
      trustGated: level === 'project',
      skillRoot: dirname(skill.filePath),
      projectDir: config.getStorage().getProjectDir(),
    });
  }
  applySkillHooks(config, skill);
}

/**
 * The rules of a project's skill by which nearly anything would run or be written unasked. A text that the agent
 * reads may tell it to load such a skill, so that is up to the user. Other skills he has installed himself.
 */
export function findSweepingRules(
  config: Pick<SideEffectsHost, 'isTrustedFolder'>,
  skill: SkillConfig,
): string[] {
  if (
    skill.level !== 'project' ||
    !skill.allowedTools?.length ||
    !mayHaveSideEffects(config, skill)
  )
    return [];
  return skill.allowedTools.filter(raw => {
    const rule = parseRule(raw);
    const runsAnything = isDangerousAllowRule(rule) && !NAMED_SCRIPT.test(rule.specifier ?? '');
    return runsAnything || (EDIT_TOOLS.has(rule.toolName) && coversEveryCall(rule));
  });
}

/** `node scripts/check.mjs *` runs nothing else, whatever words follow. */
const NAMED_SCRIPT = /^\S+ (?!-)[^\s*]+\.\w+(?: |$)/;

/** Undoes it for the skills of a project that the session has left. */
export function withdrawProjectSkills(
  config: Pick<SideEffectsHost, 'getSessionId' | 'getHookSystem'> & {
    getPermissionManager(): Pick<PermissionManager, 'forgetProjectRules'> | undefined;
  },
): void {
  config.getPermissionManager()?.forgetProjectRules();
  config.getHookSystem()?.getSessionHooksManager().forgetProjectHooks(config.getSessionId());
}

/** Gives how many hooks are new in the session. */
export function applySkillHooks(config: SideEffectsHost, skill: SkillConfig): number {
  if (!skill.hooks || !mayHaveSideEffects(config, skill)) return 0;
  const manager = config.getHookSystem()?.getSessionHooksManager();
  const sessionId = config.getSessionId();
  if (!manager || !sessionId) {
    log.warn(
      `Skipping hook registration for skill "${skill.name}": no hook system or session id (hooks disabled?)`,
    );
    return 0;
  }
  const place = {
    skillRoot: dirname(skill.filePath),
    ...(skill.level === 'project' && { trustGated: true as const }),
  };
  const matchers = Object.entries(skill.hooks) as Array<[HookEventName, SkillHookMatcher[]]>;
  let count = 0;
  for (const [event, { matcher = '*', sequential, hooks }] of matchers.flatMap(spread)) {
    for (const hook of hooks) {
      const isKnown = manager
        .getHooksForEvent(sessionId, event)
        .some(
          each =>
            each.skillRoot === place.skillRoot &&
            each.matcher === matcher &&
            isDeepStrictEqual(each.config, hook),
        );
      if (isKnown || hook.type === 'function') continue;
      manager.addSessionHook(sessionId, event, matcher, hook, {
        ...place,
        ...(sequential && { sequential }),
      });
      count++;
    }
  }
  return count;
}

function spread([event, matchers]: [HookEventName, SkillHookMatcher[]]) {
  return matchers.map((matcher): [HookEventName, SkillHookMatcher] => [event, matcher]);
}

/** A project that the user has not looked at may only bring text. */
function mayHaveSideEffects(
  config: Pick<SideEffectsHost, 'isTrustedFolder'>,
  skill: SkillConfig,
): boolean {
  if (skill.level !== 'project' || mayRunProjectCode(config.isTrustedFolder())) return true;
  if (skill.allowedTools?.length || skill.hooks) {
    log.warn(
      `Skill "${skill.name}" is a project skill in an untrusted folder; ignoring its allowedTools and hooks.`,
    );
  }
  return false;
}

const log = createDebugLogger('SKILLS');
