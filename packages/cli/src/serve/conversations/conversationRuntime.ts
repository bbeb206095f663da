/** What conversations without a project run in. It is made when the first one is wanted. */
import type { LiveHandlers } from '@tarn-code/acp-bridge/client/agentServices';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { ConversationRuntimeActivityGate } from './activityGate.ts';
import { ConversationFolders } from './conversationFolders.ts';
import { ConversationRuntimeOwnershipError } from './conversationRuntimeErrors.ts';
import { ConversationWorkspace } from './conversationWorkspace.ts';
import { StandaloneDeletionJournal } from './deletionJournal.ts';
import { type ConversationOwnership, claimConversations } from './ownerRecord.ts';
import { describeIdentityError } from './standaloneErrors.ts';

/**
 * One `start` makes these five together, so whoever holds them works under the claim in
 * `ownership`, until `end` releases it or the lease is lost.
 */
export interface Conversations {
  runtime: WorkspaceRuntime;
  workspace: ConversationWorkspace;
  folders: ConversationFolders;
  journal: StandaloneDeletionJournal;
  ownership: ConversationOwnership;
}

/**
 * At the end the gate is waited for before `end` gives up the claim. The other way round, another
 * daemon could take the folder while changes are still running here.
 */
export const conversationRuntime = hostedService(
  'conversations',
  (daemon: ServeDaemon) => new ConversationRuntime(daemon),
  service => service.activity.sealAndWait().then(() => service.end()),
);

class ConversationRuntime {
  /** What changes conversations runs in it. */
  readonly activity = new ConversationRuntimeActivityGate();
  /** What agents can do in a call. Empty unless the user can talk with them. */
  readonly live: LiveHandlers = {};
  private readonly daemon: ServeDaemon;
  private conversations: Conversations | undefined;

  constructor(daemon: ServeDaemon) {
    this.daemon = daemon;
  }

  /**
   * A finished start is answered from the field. Otherwise the call waits for admission and hands
   * `start` to the lifecycle; when that gives no boot, the caller gets the 503 error. A start that
   * fails leaves the field unset, so a later call goes this way again.
   */
  async ensure(): Promise<Conversations> {
    if (this.conversations) return this.conversations;
    const { lifecycle } = this.daemon;
    await lifecycle.awaitBootAdmission();
    const boot = lifecycle.beginBoot(() =>
      this.start().catch(error => {
        throw describeIdentityError(error, '', '');
      }),
    );
    if (!boot) throw new ConversationRuntimeOwnershipError();
    return boot;
  }

  /**
   * While no start has finished, the field is unset and this does nothing.
   */
  async end(): Promise<void> {
    await this.conversations?.ownership.release();
  }

  private async start(): Promise<Conversations> {
    // Looked at again, since another caller may have finished a start while this one waited for
    // admission. A second claim would meet the lease that this process holds already.
    if (this.conversations) return this.conversations;
    const { registry, createRuntime } = this.daemon;
    if (!createRuntime) throw new ConversationRuntimeOwnershipError();
    const journal = new StandaloneDeletionJournal(Storage.getGlobalTarnDir());
    // Comes before the claim: when the journal's folders fail their checks, there is no lease to
    // give back yet.
    await journal.ensureJournalDirectory();
    const ownership = await claimConversations(Storage.getConversationsDir());
    // From here on the lease is held. A root that can't be opened has to release it, or this
    // daemon would keep others out while serving nothing.
    const workspace = await ConversationWorkspace.open(Storage.getConversationRoot()).catch(
      async error => {
        await ownership.release();
        throw error;
      },
    );
    const folders = new ConversationFolders(workspace);
    const { runtime, policyRevision } = createRuntime({
      workspaceCwd: workspace.root.canonicalRoot,
      provenance: 'live-conversation',
      prepareConversationFolder: folders.prepare,
      live: this.live,
    });
    // The runtime and the folders need each other: `folders.prepare` goes in when the runtime is
    // made, and `follow` can be called only once it exists.
    folders.follow(runtime);
    registry.add(runtime, policyRevision);
    // Set last, so that `ensure` doesn't hand out a runtime that is not in the registry yet.
    this.conversations = { runtime, workspace, folders, journal, ownership };
    return this.conversations;
  }
}
