import type { Config } from '../../config/config.ts';
import type { Inbox } from './inbox.ts';

/** The model learns what agents and commands in the background have to say, and of their end. */
export function followBackgroundWork(
  config: Pick<
    Config,
    'getBackgroundShellRegistry' | 'getMonitorRegistry' | 'getBackgroundTaskRegistry'
  >,
  inbox: Inbox,
): void {
  // A window that goes on with another session has followed the work of the last one.
  for (const release of following.get(inbox) ?? []) release();
  const agents = config.getBackgroundTaskRegistry();
  agents?.setNotificationCallback((displayText, modelText, taskId) =>
    inbox.add({ kind: 'agent', taskId, displayText, modelText }),
  );
  agents?.subscribe(() => inbox.tell());
  const releaseAgents = inbox.addSource({
    kind: 'agent',
    take: () => undefined,
    hasPending: () => agents?.hasUnfinalizedTasks() ?? false,
  });
  config
    .getBackgroundShellRegistry()
    ?.setNotificationCallback((displayText, modelText, { shellId }) =>
      inbox.add({ kind: 'shell', taskId: shellId, displayText, modelText }),
    );
  const monitors = config.getMonitorRegistry();
  monitors?.setNotificationCallback((displayText, modelText, { monitorId, status }) =>
    inbox.add({
      kind: 'monitor',
      taskId: monitorId,
      displayText,
      modelText,
      interim: status === 'running',
    }),
  );
  monitors?.onStatusChange(() => inbox.tell());
  const releaseMonitors = inbox.addSource({
    kind: 'monitor',
    take: () => undefined,
    hasPending: () => (monitors?.getRunning().length ?? 0) > 0,
  });
  following.set(inbox, [releaseAgents, releaseMonitors]);
}

const following = new WeakMap<Inbox, Array<() => void>>();
