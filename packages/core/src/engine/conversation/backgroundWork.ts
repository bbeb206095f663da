/*
 * Connects the registries of agents, shells and monitors to the inbox of a conversation. Messages
 * go in through callbacks, while the sources added for agents and monitors only say whether
 * something is still running. Following the same inbox again first releases the sources and
 * subscriptions of the time before, so they don't pile up.
 */
import type { Config } from '../../config/config.ts';
import { todoWorkChainContext } from '../../runtime/asyncContexts.ts';
import { MAX_SILENCE_MS, type MonitorEntry } from '../../shell/background/monitorRegistry.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { wrapSystemReminder } from '../content/systemReminderTags.ts';
import type { Inbox, InboxEntry } from './inbox.ts';

/** The model learns what agents and commands in the background have to say, and of their end. */
export function followBackgroundWork(
  config: Pick<
    Config,
    'getBackgroundShellRegistry' | 'getMonitorRegistry' | 'getBackgroundTaskRegistry'
  >,
  inbox: Inbox,
): void {
  // A window that goes on with another session has followed the work of the last one.
  for (const release of following.get(inbox) ?? []) release?.();
  const agents = config.getBackgroundTaskRegistry();
  // An agent's message takes its prompt from the async context in which the callback runs; shells
  // and monitors bring the id along in their metadata.
  agents?.setNotificationCallback((displayText, modelText, taskId) =>
    inbox.add({
      kind: 'agent',
      taskId,
      continuedPromptId: todoWorkChainContext.getStore(),
      displayText,
      modelText,
    }),
  );
  // Work can end without a message, so each change of state also tells the inbox, and whoever
  // waits can ask hasPending again.
  const leaveAgents = agents?.subscribe(() => inbox.tell());
  const releaseAgents = inbox.addSource({
    kind: 'agent',
    // Gives nothing, because the callback above has already added the entries.
    take: () => undefined,
    hasPending: () => agents?.hasUnfinalizedTasks() ?? false,
  });
  config
    .getBackgroundShellRegistry()
    ?.setNotificationCallback((displayText, modelText, { shellId, todoWorkChainId }) =>
      inbox.add({
        kind: 'shell',
        taskId: shellId,
        continuedPromptId: todoWorkChainId,
        displayText,
        modelText,
      }),
    );
  const monitors = config.getMonitorRegistry();
  monitors?.setNotificationCallback((displayText, modelText, meta) =>
    inbox.add({
      kind: 'monitor',
      taskId: meta.monitorId,
      continuedPromptId: meta.todoWorkChainId,
      displayText,
      modelText,
      interim: meta.status === 'running',
    }),
  );
  // As with agents, a change of status may alter what hasPending answers.
  const leaveMonitors = monitors?.onStatusChange(() => inbox.tell());
  const releaseMonitors = inbox.addSource({
    kind: 'monitor',
    take: () => undefined,
    hasPending: () => (monitors?.getRunning().length ?? 0) > 0,
    // Adds a reminder only if limitSilence names monitors; an empty list stays without one.
    noteLongWait: () => {
      const quiet = monitors?.limitSilence() ?? [];
      if (quiet.length > 0) inbox.add(describeQuietMonitors(quiet));
    },
  });
  // Entries are undefined where a registry is absent, which is why the release loop calls them
  // optionally.
  following.set(inbox, [releaseAgents, releaseMonitors, leaveAgents, leaveMonitors]);
}

/**
 * The user reads cleaned descriptions, the model gets the ids. The limit is turned from
 * milliseconds into minutes: 600_000 would read as 10.
 */
function describeQuietMonitors(monitors: readonly MonitorEntry[]): InboxEntry {
  const names = monitors.map(({ description }) => `"${sanitizeLine(description)}"`).join(', ');
  const ids = monitors.map(({ monitorId }) => monitorId).join(', ');
  return {
    kind: 'monitor',
    displayText: `The run only waits for ${names}, and nothing has come for a while.`,
    modelText: wrapSystemReminder(
      `Nothing has come for a while from ${ids}, and this run waits for nothing else. Stop with ${ToolNames.TASK_STOP} what you don't need any more, and the run ends. What stays silent for ${MAX_SILENCE_MS / 60_000} more minutes is stopped. Don't repeat your answer.`,
    ),
  };
}

/**
 * Held weakly, so this record alone doesn't keep an inbox alive.
 */
const following = new WeakMap<Inbox, Array<(() => void) | undefined>>();
