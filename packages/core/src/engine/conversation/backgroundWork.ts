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
  const agents = config.getBackgroundTaskRegistry();
  agents?.setNotificationCallback((displayText, modelText, taskId) =>
    inbox.add({ kind: 'agent', taskId, displayText, modelText }),
  );
  agents?.subscribe(() => inbox.tell());
  inbox.addSource({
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
      ...{ kind: 'monitor', taskId: monitorId, displayText, modelText },
      interim: status === 'running',
    }),
  );
  monitors?.onStatusChange(() => inbox.tell());
  inbox.addSource({
    kind: 'monitor',
    take: () => undefined,
    hasPending: () => (monitors?.getRunning().length ?? 0) > 0,
  });
}
