/*
 * Keeps the declared hooks in one list and answers which of them are switched on for an event.
 * Settings come in the order user, project, extensions; each definition is checked on its own, and
 * what fails is reported and left out. Loading only appends, so a second load has to go through
 * reloadConfiguredHooks, which starts a new list and carries the switches over.
 * readHookDefinitions applies the same checks for callers that keep their hooks elsewhere.
 */
import type { SessionValues } from '../config/values.ts';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { noteSelfRunCommand } from '../permissions/autoMode/steeringFiles.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import {
  getHookIdentity,
  HOOKS_CONFIG_FIELDS,
  type HookRegistryEntry,
  validateHookConfig,
} from './hookConfig.ts';
import { findMatcherFault } from './hookMatchers.ts';
import {
  type FunctionHookConfig,
  getHookId,
  type HookConfig,
  type HookEventName,
  type HookSource,
  isHookEventName,
} from './hookTypes.ts';

export interface HookRegistryConfig extends Pick<SessionValues, 'getUserHooks'> {
  getProjectHooks(): Record<string, unknown> | undefined;
  getExtensions(): readonly ExtensionRecord[];
}

/** The hooks that settings and extensions declare. */
export class HookRegistry {
  private readonly config: HookRegistryConfig;
  private readonly warnUser: (text: string) => void;
  /** Replaced as a whole by a reload: a firing sees the old hooks or the new ones. */
  private entries: HookRegistryEntry[] = [];

  /**
   * Reads nothing yet: the list stays empty until processHooksFromConfig or a reload. Without
   * warnUser, warnings for the user are dropped.
   */
  constructor(config: HookRegistryConfig, warnUser: (text: string) => void = () => {}) {
    this.config = config;
    this.warnUser = warnUser;
  }

  getHooksForEvent(eventName: HookEventName): HookRegistryEntry[] {
    // Entries that are switched off are skipped here but still listed by getAllHooks.
    return this.entries.filter(entry => entry.enabled && entry.eventName === eventName);
  }

  getAllHooks(): readonly HookRegistryEntry[] {
    return this.entries;
  }

  processHooksFromConfig(): void {
    const { config } = this;
    this.processHooksConfiguration(config.getUserHooks(), 'user');
    this.processHooksConfiguration(config.getProjectHooks(), 'project');
    for (const { isActive, hooks, name } of config.getExtensions()) {
      // The name goes along so that equal hooks of two extensions keep separate states and don't
      // displace each other in a plan.
      if (isActive) this.processHooksConfiguration(hooks, 'extensions', name);
    }
  }

  /** What can't be used costs only itself. */
  processHooksConfiguration(
    hooks: Record<string, unknown> | undefined,
    source: HookSource,
    extensionName?: string,
  ): void {
    for (const [name, definitions] of Object.entries(hooks ?? {})) {
      // These fields stand beside the event names and are no events, so they pass without a
      // warning.
      if (HOOKS_CONFIG_FIELDS.includes(name)) continue;
      if (!isHookEventName(name)) {
        this.warnUser(`Invalid hook event name: "${name}" from ${source} config. Skipping.`);
      } else if (!Array.isArray(definitions)) {
        log.warn(
          `Hook definitions for event "${name}" from source "${source}" is not an array. Skipping.`,
        );
      } else {
        const owner = extensionName === undefined ? {} : { extensionName };
        for (const definition of definitions) {
          const entries = readDefinition(definition, name, source, this.warnUser);
          this.entries.push(...entries.map(entry => ({ ...entry, ...owner })));
        }
      }
    }
  }

  /** What the user switched on or off stays so. */
  async reloadConfiguredHooks(): Promise<void> {
    const previous = this.entries;
    // Taken before the list is replaced, because the new entries all start enabled.
    const states = new Map(previous.map(entry => [getStateKey(entry), entry.enabled]));
    // Hooks of subagents don't come from settings.
    this.entries = previous.filter(entry => entry.agentScope !== undefined);
    // No await stands between emptying the list and restoring the switches, so no firing can see
    // it half filled.
    try {
      this.processHooksFromConfig();
    } catch (error) {
      // The old array was never changed, since filter made a new one for the appends. Putting it
      // back undoes everything.
      this.entries = previous;
      throw error;
    }
    for (const entry of this.entries) {
      // A stored false has to count, hence ?? and not ||. A hook without a stored state keeps the
      // one that it was read with.
      entry.enabled = states.get(getStateKey(entry)) ?? entry.enabled;
    }
    log.debug(`Hook registry reloaded with ${this.entries.length} hook entries`);
  }

  setHookEnabled(hookName: string, enabled: boolean): void {
    // One id may fit several entries, across events and sources; they are all switched together.
    const matching = this.entries.filter(({ config }) => getHookId(config) === hookName);
    for (const entry of matching) entry.enabled = enabled;
    if (matching.length === 0) log.warn(`No hooks found matching "${hookName}"`);
    else
      log.info(
        `${enabled ? 'Enabled' : 'Disabled'} ${matching.length} hook(s) matching "${hookName}"`,
      );
  }
}

/** For those who bring hooks of their own: their declarations, as the settings write them. */
export function readHookDefinitions(
  hooks: Readonly<Record<string, readonly unknown[]>>,
  source: string,
  warnUser: (text: string) => void,
): Array<HookRegistryEntry & { config: Exclude<HookConfig, FunctionHookConfig> }> {
  return Object.entries(hooks).flatMap(([name, definitions]) => {
    if (!isHookEventName(name)) {
      warnUser(`Invalid hook event name: "${name}" from ${source}. Skipping.`);
      return [];
    }
    // Entries are read as 'session' ones; the source parameter only serves the warning above.
    // Hooks of type 'function' are taken out, which also narrows the type of config.
    return definitions
      .flatMap(definition => readDefinition(definition, name, 'session', warnUser))
      .flatMap(({ config, ...entry }) =>
        config.type === 'function' ? [] : [{ ...entry, config }],
      );
  });
}

function readDefinition(
  definition: unknown,
  eventName: HookEventName,
  source: HookSource,
  warnUser: (text: string) => void,
): HookRegistryEntry[] {
  // A definition that is no record becomes an empty one and so fails below for want of a list.
  const { matcher, sequential, hooks } = isRecord(definition) ? definition : {};
  const place = `A definition for ${eventName} from ${source}`;
  // Returns the empty list, so that a caller can report and leave in one statement.
  const skip = (fault: string) => {
    log.warn(`${place} ${fault}. Skipping.`);
    warnUser(`${place} ${fault}. Skipping.`);
    return [];
  };
  if (!Array.isArray(hooks)) return skip('has no list of hooks');
  // Without it the hook would run for every tool.
  if (matcher !== undefined && typeof matcher !== 'string') {
    return skip(`has a matcher that is no text: ${JSON.stringify(matcher)}`);
  }
  // An empty matcher counts as none. A doubtful one is only warned about, and its hooks are kept.
  const matcherFault = matcher && findMatcherFault(matcher);
  if (matcherFault) {
    warnUser(`${place} may never run. Its matcher is "${matcher}", but ${matcherFault}.`);
  }
  // Each hook is judged alone, so a faulty one does not take its neighbours with it.
  const usable = hooks.filter(hook => validateHookConfig(hook, eventName, source, warnUser));
  // Happens on reading, so a command is noted even if its hook is switched off later.
  for (const hook of usable) if (hook.type === 'command') noteSelfRunCommand(hook.command);
  return usable.map(config => ({
    config,
    source,
    eventName,
    enabled: true,
    ...(matcher && { matcher }),
    ...(sequential === true && { sequential }),
  }));
}

function getStateKey(entry: HookRegistryEntry): string {
  const { source, eventName, matcher, agentScope, extensionName } = entry;
  const owner = [agentScope, extensionName];
  // A changed matcher makes another key: a hook switched off for one tool starts enabled when it
  // is declared for a different one.
  return JSON.stringify([source, eventName, matcher, getHookIdentity(entry), ...owner]);
}

const log = createDebugLogger('HOOKS');
