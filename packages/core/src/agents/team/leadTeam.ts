/** A session becomes the leader of a team, and stops being it. */
import type { Config } from '../../config/config.ts';
import { getInbox, type InboxEntry } from '../../engine/conversation/inbox.ts';
import { resolveInteractionMode } from '../../engine/prompts/interactionMode.ts';
import { InProcessBackend } from '../runtime/inProcessBackend.ts';
import { getOpenAgents } from '../runtime/openAgents.ts';
import { LEADER_NAME } from './memberNames.ts';
import { createTeam, endTeam } from './reclaimTeam.ts';
import { disposeInboxLocks } from './teamInbox.ts';
import { TeamManager } from './teamManager.ts';
import { registerLeader, unregisterLeader } from './teamRegistry.ts';

/**
 * The order matters: the name is claimed on disk first, then the session is registered as leader,
 * and polling begins last, so a start that fails leaves no poller or inbox source behind.
 */
export async function startTeam(
  config: Config,
  name: string,
  description?: string,
): Promise<TeamManager> {
  const known = config.getActiveTeam();
  if (known) {
    throw new Error(`This session leads the team "${known.teamFile.name}" already. End it first.`);
  }
  const leadAgentId = `${LEADER_NAME}@${config.getSessionId()}`;
  const file = await createTeam(name, { leadAgentId, ...(description && { description }) });
  const manager = new TeamManager(new InProcessBackend(config), file, {
    endsStalledTeammates: resolveInteractionMode(config) === 'headless',
  });
  // The team's files exist by now. Without this undo the name would stay taken while this process
  // runs, because `createTeam` refuses a name whose leader is still at work.
  try {
    registerLeader(config, manager);
  } catch (error) {
    await manager.cleanup();
    await endTeam(name);
    throw error;
  }
  bringNews(config, manager);
  return manager;
}

/** Nothing of the team is left when this is done. */
export async function dissolveTeam(manager: TeamManager): Promise<void> {
  const { name } = manager.teamFile;
  await manager.cleanup();
  await disposeInboxLocks(name);
  await endTeam(name);
  leaves.get(manager)?.();
}

function bringNews(config: Config, manager: TeamManager): void {
  const inbox = getInbox(config);
  const waiting = new Set<InboxEntry>();
  manager.startLeaderPolling((modelText, displayText) => {
    const entry: InboxEntry = {
      kind: 'teammate',
      modelText,
      displayText,
      onDelivered: () => waiting.delete(entry),
    };
    // Noted before it is handed over, so that `onDelivered` finds it even if delivery comes at
    // once.
    waiting.add(entry);
    inbox.add(entry);
  });
  const { emitter } = manager;
  // Task 3 with the subject "Fix tests" is described as "#3 Fix tests".
  emitter.on('task_auto_claimed', ({ agentId, taskId, taskSubject }) =>
    getOpenAgents(config).describeWork(agentId, `#${taskId} ${taskSubject}`),
  );
  // A run that waits for them looks again.
  emitter.on('all_teammates_terminated', () => inbox.tell());
  const removeSource = inbox.addSource({
    kind: 'teammate',
    // Messages come in through `inbox.add` above; this source only tells that more may follow.
    take: () => undefined,
    hasPending: () => manager.hasActiveTeammates() || manager.hasPendingWork(),
  });
  // Kept under the manager because `dissolveTeam` gets no config and could not undo these steps
  // otherwise.
  leaves.set(manager, () => {
    removeSource();
    // They mean nothing to the next team.
    for (const entry of waiting) inbox.remove(entry);
    // Another team that is active by then keeps its registration.
    if (config.getActiveTeam() === manager) unregisterLeader(config);
  });
}

/** How the session of a team lets go of it. */
const leaves = new WeakMap<TeamManager, () => void>();
