import type { Config } from '../config/config.ts';
import { getInbox } from '../engine/conversation/inbox.ts';
import { WorkflowRunRegistry } from './runRegistry.ts';

/** A run without a user waits for the workflows that it has started in the background. */
export function openRunRegistry(config: Config): WorkflowRunRegistry {
  const registry = new WorkflowRunRegistry();
  const inbox = getInbox(config);
  registry.subscribe(() => inbox.tell());
  inbox.addSource({
    kind: 'workflow',
    take: () => undefined,
    hasPending: () =>
      registry
        .list()
        .some(run => run.resumeInBackground && registry.getHandle(run.runId) !== undefined),
  });
  return registry;
}
