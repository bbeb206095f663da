/*
 * Lists the configured hooks, as a dialog or as text, and holds the grouping and wording for it.
 * Registry entries go through groupHooks, which files each one by event and matcher; the action
 * then flattens the groups into one line per hook. The helpers are exported, so a change to the
 * grouping or the texts can reach other callers too.
 */
import type { HookRegistryEntry } from '@tarn-code/core/hooks/hookConfig';
import type { HookConfig } from '@tarn-code/core/hooks/hookTypes';
import { t } from '../../i18n/translate.ts';
import { inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const hooks: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'hooks' };
  const entries = config?.getHookSystem()?.getRegistry().getAllHooks() ?? [];
  const lines = groupHooks(entries).flatMap(({ event, groups }) =>
    groups.flatMap(({ matcher, configs }) =>
      configs.map(
        ({ config: hook, source }) =>
          `${event} ${matcher}: ${describeHook(hook)} (${formatHookSource(source)})`,
      ),
    ),
  );
  return inform(
    lines.join('\n') ||
      t('There are no hooks. They stand in the settings: /tc-helper how do I write a hook?'),
  );
};

export interface HookMatcherGroup {
  matcher: string;
  /** One after the other, as soon as one of them wants it. */
  sequential: boolean;
  configs: HookRegistryEntry[];
}

export interface HookEventInfo {
  event: string;
  groups: HookMatcherGroup[];
}

/** By event and matcher, in the order in which they were declared. */
export function groupHooks(entries: readonly HookRegistryEntry[]): HookEventInfo[] {
  // A Map keeps the order of insertion, so events come out in the order of their first entry.
  // Setting an event again keeps its place.
  const events = new Map<string, HookEventInfo>();
  for (const entry of entries) {
    const info = events.get(entry.eventName) ?? { event: entry.eventName, groups: [] };
    events.set(entry.eventName, info);
    addConfigToMatcherGroup(info, entry.matcher, entry.sequential, entry);
  }
  return [...events.values()];
}

/**
 * Changes `hookInfo` in place: it finds or creates the group and appends to it.
 */
export function addConfigToMatcherGroup(
  hookInfo: HookEventInfo,
  matcher: string | undefined,
  sequential: boolean | undefined,
  configInfo: HookRegistryEntry,
  groupByMatcher = true,
): void {
  // A missing or blank matcher becomes "*", and " Bash " becomes "Bash", so that spellings of the
  // same matcher share a group. With `groupByMatcher` false, all entries of the event land under
  // "*".
  const key = (groupByMatcher && matcher?.trim()) || '*';
  const isSequential = sequential ?? false;
  let group = hookInfo.groups.find(each => each.matcher === key);
  if (!group) {
    group = { matcher: key, sequential: isSequential, configs: [] };
    hookInfo.groups.push(group);
  }
  // One sequential entry makes the whole group sequential, and later entries cannot undo that.
  group.sequential ||= isSequential;
  // A copy is stored, so the registry entry keeps its own matcher. The copy carries the flag of
  // its own entry, which may be false in a sequential group.
  group.configs.push({ ...configInfo, matcher: key, sequential: isSequential });
}

export function formatHookSource(source: string): string {
  switch (source) {
    case 'project':
      return t('Project');
    case 'user':
      return t('User');
    case 'system':
      return t('System');
    case 'extensions':
      return t('Extension');
    case 'session':
      return t('Session (temporary)');
    // A source that is not known here is shown as it is.
    default:
      return source;
  }
}

/** In one line. */
export function describeHook(hook: HookConfig): string {
  switch (hook.type) {
    case 'command':
      return hook.command;
    case 'http':
      return hook.name || hook.url;
    case 'function':
      return hook.name || hook.id || 'function-hook';
    case 'prompt':
      if (hook.name) return hook.name;
      // A prompt of 50 characters is shown whole; one of 60 is cut to its first 50 and gets three
      // dots, 53 in all.
      return hook.prompt.length > MAX_PROMPT
        ? `${hook.prompt.slice(0, MAX_PROMPT)}...`
        : hook.prompt;
  }
}

const MAX_PROMPT = 50;
