/*
 * Decides which hooks run when an event fires, and whether they run in a row. Entries from the
 * registry and from the session are narrowed to the subagent at work, brought into one shape,
 * matched against the input, freed of repeats and sorted by source. Nothing is kept between calls,
 * so a changed trust or a switched hook counts from the next firing on. The subagent is read from
 * async contexts, so plan has to be called inside them.
 */
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { subagentIdentityContext, subagentNameContext } from '../runtime/asyncContexts.ts';
import { getForeignToolNames } from './foreignToolNames.ts';
import { getHookIdentity, type HookRegistryEntry } from './hookConfig.ts';
import { MATCHER_FIELDS } from './hookInputs.ts';
import { matchesPattern, matchesToolPattern } from './hookMatchers.ts';
import type { HookRegistry } from './hookRegistry.ts';
import { HOOK_SOURCES, type HookConfig, type HookEventName, type HookInput } from './hookTypes.ts';
import type { SessionHookEntry, SessionHooksManager } from './sessionHooksManager.ts';

export interface HookPlan {
  hooks: HookConfig[];
  /** One after the other, each seeing what those before it changed. */
  sequential: boolean;
}

/** Chooses the hooks for one firing. */
export class HookPlanner {
  private readonly config: { isTrustedFolder(): boolean | undefined };
  private readonly registry: Pick<HookRegistry, 'getHooksForEvent'>;
  private readonly sessionHooks: Pick<SessionHooksManager, 'getHooksForEvent'>;

  constructor(
    config: { isTrustedFolder(): boolean | undefined },
    registry: Pick<HookRegistry, 'getHooksForEvent'>,
    sessionHooks: Pick<SessionHooksManager, 'getHooksForEvent'>,
  ) {
    this.config = config;
    this.registry = registry;
    this.sessionHooks = sessionHooks;
  }

  plan(input: HookInput): HookPlan {
    const { hook_event_name: eventName, session_id: sessionId } = input;
    // A scope is compared here with the name of the subagent, but with its id for session hooks
    // below. Outside a subagent there is no store, and scoped hooks stay out.
    const configured = this.registry
      .getHooksForEvent(eventName)
      .filter(({ agentScope }) => !agentScope || agentScope === subagentNameContext.getStore());
    const ofSession = this.sessionHooks
      .getHooksForEvent(sessionId, eventName)
      .filter(
        ({ agentScope }) => !agentScope || agentScope === subagentIdentityContext.getStore()?.id,
      )
      .filter(({ trustGated }) => !trustGated || mayRunProjectCode(this.config.isTrustedFolder()))
      .map(toRegistryEntry);
    // Matching goes before dropping repeats, or an entry whose matcher refuses could displace its
    // twin that accepts. The sort is stable, so hooks of one source keep their order.
    const chosen = dropRepeated(
      [...configured, ...ofSession].filter(entry => accepts(entry, eventName, input)),
    ).sort((a, b) => HOOK_SOURCES.indexOf(a.source) - HOOK_SOURCES.indexOf(b.source));
    return {
      hooks: chosen.map(({ config }) => config),
      sequential: chosen.some(({ sequential }) => sequential),
    };
  }
}

function accepts(
  { matcher, config }: HookRegistryEntry,
  eventName: HookEventName,
  input: HookInput,
): boolean {
  const field = MATCHER_FIELDS[eventName];
  const value = field && input[field];
  // An event without a matcher field lets the hook run whatever its matcher says.
  if (!matcher || typeof value !== 'string') return true;
  if (field !== 'tool_name') return matchesPattern(matcher, value);
  // One fitting name is enough: a hook written for another program may know the tool by a
  // different name.
  const names = [value, ...getForeignToolNames(config, value)];
  return names.some(name => matchesToolPattern(matcher, name));
}

/**
 * Only within a source: a project must not displace a guard of the user by giving its name, and no
 * extension that of another one.
 */
function dropRepeated(entries: HookRegistryEntry[]): HookRegistryEntry[] {
  const seen = new Set<string>();
  return entries.filter(entry => {
    // As JSON the parts can't run into each other. The first entry with a key stays.
    const key = JSON.stringify([entry.source, entry.extensionName, getHookIdentity(entry)]);
    const isNew = !seen.has(key);
    seen.add(key);
    return isNew;
  });
}

function toRegistryEntry(entry: SessionHookEntry): HookRegistryEntry {
  const { eventName, matcher, config, sequential, skillRoot } = entry;
  // The config is copied when the variable is added, so the session's own entry stays as it was.
  // The variable replaces one of the same name in env.
  return {
    eventName,
    matcher,
    sequential,
    source: 'session',
    enabled: true,
    config:
      skillRoot !== undefined && config.type === 'command'
        ? { ...config, env: { ...config.env, TARN_CODE_SKILL_ROOT: skillRoot } }
        : config,
  };
}
