/** Builds the first entry of a conversation. How to find it again stands in `startupEntries`. */

import type { SessionValues } from '../../config/values.ts';
import { hasSmallWindow } from '../../models/smallWindow.ts';
import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';
import type { Content } from '../content/contentTypes.ts';
import { buildStartupContextReminder, type EnvironmentHost } from './environmentContext.ts';
import {
  buildAvailableSkillsReminder,
  buildDeferredToolsReminder,
  buildMcpServerInstructionsReminder,
  type SkillHost,
} from './reminders.ts';
import type { SkillEntry } from './skillListing.ts';

export interface InitialHistoryOptions {
  /** Both are on unless set to false. */
  includeDeferredToolsReminder?: boolean;
  includeAvailableSkillsReminder?: boolean;
}

export interface StartupHost
  extends EnvironmentHost,
    SkillHost,
    Pick<SessionValues, 'getSkipStartupContext'> {
  getToolRegistry(): ToolRegistry | undefined;
}

/** The start-up entry, if there is anything to say, then the given history; and the skills listed. */
export async function getInitialChatHistory(
  config: StartupHost,
  extraHistory: readonly Content[] = [],
  options: InitialHistoryOptions = {},
): Promise<[history: Content[], renderedSkills: readonly SkillEntry[]]> {
  const { includeDeferredToolsReminder = true, includeAvailableSkillsReminder = true } = options;
  const isBrief = hasSmallWindow(config);
  const registry = config.getToolRegistry();
  // Awaited before any reminder is built, so the two that take the registry see it as it stands
  // after this call. If it rejects, the whole function rejects and no history is returned.
  await registry?.warmAll();
  // The two builders don't depend on each other, so they run side by side. A skipped one leaves
  // undefined, which the filter below drops.
  const [context, skills] = await Promise.all([
    config.getSkipStartupContext() ? undefined : buildStartupContextReminder(config),
    includeAvailableSkillsReminder ? buildAvailableSkillsReminder(config, isBrief) : undefined,
  ]);
  // The order here is the order of the parts in the entry. Without a registry the first and last
  // items are undefined. The filter removes nothing but undefined, so an empty text would stay as
  // a part.
  const reminders = [
    registry && buildMcpServerInstructionsReminder(registry),
    skills?.reminder,
    context,
    includeDeferredToolsReminder && registry
      ? buildDeferredToolsReminder(registry, isBrief)
      : undefined,
  ].filter(reminder => reminder !== undefined);
  // The reminders share one user entry, one part each; with none left there is no entry, rather
  // than one with empty parts.
  const prelude: Content[] =
    reminders.length > 0 ? [{ role: 'user', parts: reminders.map(text => ({ text })) }] : [];
  // The spread makes a new array, so the caller's history isn't changed.
  return [[...prelude, ...extraHistory], skills?.renderedEntries ?? []];
}
