import type { Inbox } from '../../engine/conversation/inbox.ts';
import type { MonitorRegistry } from '../../shell/background/monitorRegistry.ts';

/**
 * What an agent watches is told to the agent. With `keepsWorking` it goes on as long as something of that
 * may come. The returned function ends it all, without another word.
 */
export function registerOwnedMonitorNotifications(
  monitors: MonitorRegistry | undefined,
  agentId: string,
  inbox: Inbox,
  { keepsWorking = true } = {},
): () => void {
  if (!monitors) return () => {};
  monitors.setAgentNotificationCallback(agentId, (displayText, modelText, { monitorId, status }) =>
    inbox.add({
      kind: 'monitor',
      taskId: monitorId,
      displayText,
      modelText,
      interim: status === 'running',
    }),
  );
  monitors.setAgentLifecycleCallback(agentId, () => inbox.tell());
  const isAwaited = () =>
    keepsWorking && monitors.getRunning().some(({ ownerAgentId }) => ownerAgentId === agentId);
  const removeSource = inbox.addSource({
    kind: 'monitor',
    take: () => undefined,
    hasPending: isAwaited,
  });
  return () => {
    monitors.cancelRunningForOwner(agentId, { notify: false });
    monitors.setAgentNotificationCallback(agentId);
    monitors.setAgentLifecycleCallback(agentId);
    removeSource();
  };
}
