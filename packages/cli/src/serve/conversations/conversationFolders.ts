import type { ConversationDirectoryExpectation } from '@tarn-code/acp-bridge/protocol/acpMeta';
import { storedSessions } from '../sessions/storedSessions.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import type { ConversationDirectoryIdentity } from './conversationDirectoryIdentity.ts';
import type { ConversationWorkspace } from './conversationWorkspace.ts';
import { describeIdentityError, StandaloneSessionServiceError } from './standaloneErrors.ts';
import { isConversation } from './standaloneSummary.ts';

interface UsedFolder {
  identity: ConversationDirectoryIdentity;
  /** Of the live session that works there. */
  eventEpoch?: string;
}

/** Which folder each live conversation works in. */
export class ConversationFolders {
  private readonly workspace: ConversationWorkspace;
  private readonly used = new Map<string, UsedFolder>();
  /** Conversations whose folder was lost, until their client has heard of it. */
  private readonly recreated = new Set<string>();
  private runtime: WorkspaceRuntime | undefined;

  constructor(workspace: ConversationWorkspace) {
    this.workspace = workspace;
  }

  follow(runtime: WorkspaceRuntime): void {
    this.runtime = runtime;
  }

  getPath(sessionId: string): string | undefined {
    return this.used.get(sessionId.toLowerCase())?.identity.canonicalPath;
  }

  takeState(sessionId: string): 'ready' | 'recreated' {
    return this.recreated.delete(sessionId.toLowerCase()) ? 'recreated' : 'ready';
  }

  /** Before the agent opens a session, and before a client joins one. */
  readonly prepare = async (
    sessionId: string,
    start: 'new' | 'restored',
    parentSessionId?: string,
  ): Promise<ConversationDirectoryExpectation> => {
    const id = sessionId.toLowerCase();
    const owner = await this.findOwner(start === 'new' ? parentSessionId : id);
    const identity = await this.guard(id, async () => {
      if (!owner) return (await this.workspace.prepareStandaloneDirectory(id)).identity;
      const found = await this.workspace.ensureStandaloneDirectory(owner, this.findPin(id));
      if (found.status === 'compromised') throw found.error;
      if (found.status !== 'ready') this.recreated.add(id);
      return found.identity;
    });
    this.used.set(id, { identity });
    return toBridgeExpectation(sessionId, identity);
  };

  /** Before each prompt. A folder that is gone is made anew only when its client asks for that. */
  async assertReady(sessionId: string): Promise<void> {
    const id = sessionId.toLowerCase();
    const found = await this.guard(id, async () => {
      const pin = this.findPin(id);
      const owner = pin?.storageSessionId ?? (await this.findOwner(id)) ?? id;
      const inspected = await this.workspace.inspectStandaloneDirectory(owner, pin);
      if (inspected.status === 'compromised') throw inspected.error;
      return inspected;
    });
    if (found.status === 'ready') return;
    throw new StandaloneSessionServiceError(
      'working_directory_missing',
      'The folder of the conversation is gone. Load the conversation again to go on in an empty one.',
      { sessionId: id },
    );
  }

  forget(sessionId: string): void {
    this.used.delete(sessionId.toLowerCase());
    this.recreated.delete(sessionId.toLowerCase());
  }

  /**
   * The folder that a live session works in. Once that session has ended, another folder may have come to
   * its place in good faith.
   */
  private findPin(id: string): ConversationDirectoryIdentity | undefined {
    const known = this.used.get(id);
    if (!known) return undefined;
    const { bridge } = this.runtime ?? {};
    const epoch = bridge?.hasSession(id) ? bridge.getSessionEventEpoch(id) : undefined;
    known.eventEpoch ??= epoch;
    if (epoch !== undefined && known.eventEpoch === epoch) return known.identity;
    this.used.delete(id);
    return undefined;
  }

  /** The conversation in whose folder a session works: its own, or the one from which it was started. */
  private async findOwner(sessionId: string | undefined): Promise<string | undefined> {
    let owner = sessionId?.toLowerCase();
    const store = this.runtime && storedSessions(this.runtime);
    for (let depth = 0; owner !== undefined && store && depth < MAX_DEPTH; depth++) {
      const metadata =
        (await store.readCreationMetadataIfReadable(owner, 'active')) ??
        (await store.readCreationMetadataIfReadable(owner, 'archived'));
      if (!metadata?.parentSessionId || isConversation(metadata)) break;
      owner = metadata.parentSessionId.toLowerCase();
    }
    return owner;
  }

  private async guard<Result>(id: string, run: () => Promise<Result>): Promise<Result> {
    try {
      return await run();
    } catch (error) {
      const { canonicalRoot } = this.workspace.root;
      throw describeIdentityError(error, id, this.getPath(id) ?? canonicalRoot);
    }
  }
}

const MAX_DEPTH = 20;

function toBridgeExpectation(
  canonicalSessionId: string,
  { name, canonicalPath, device, inode, root }: ConversationDirectoryIdentity,
): ConversationDirectoryExpectation {
  return {
    canonicalSessionId,
    root: { canonicalPath: root.canonicalRoot, device: root.device, inode: root.inode },
    child: { name, canonicalPath, device, inode },
  };
}
