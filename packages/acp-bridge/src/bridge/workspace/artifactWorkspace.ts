import { drainDeferredSessionArtifacts } from '../../client/artifactStorage.ts';
import { ServeError } from '../../errors/serveErrors.ts';
import { SERVE_CONTROL_EXT_METHODS } from '../../protocol/extMethods.ts';
import type { BridgeState, ChannelInfo } from '../bridgeState.ts';
import type { SessionEntry } from '../sessions/sessionEntries.ts';

/** Called before anything touches the artifacts of a session: those that wait are stored first. */
export function prepareArtifactWorkspace(state: BridgeState, entry: SessionEntry): Promise<void> {
  if (!entry.artifactWorkspaceReady) {
    return Promise.reject(new StandaloneWorkingDirectoryMissingError(entry.sessionId));
  }
  if (entry.artifactWorkspacePreparation) return entry.artifactWorkspacePreparation;
  if (entry.deferredArtifactBatches.length === 0) return Promise.resolve();
  const preparation = drainDeferredSessionArtifacts(state, entry).finally(() => {
    // A failed one is tried again by the next caller.
    if (entry.artifactWorkspacePreparation === preparation) {
      entry.artifactWorkspacePreparation = undefined;
    }
  });
  entry.artifactWorkspacePreparation = preparation;
  return preparation;
}

export class StandaloneWorkingDirectoryMissingError extends ServeError {
  override readonly name = 'StandaloneWorkingDirectoryMissingError';

  constructor(sessionId: string) {
    super('The folder of this conversation is not there yet.', {
      status: 409,
      code: 'standalone_working_directory_missing',
      fields: { sessionId },
    });
  }
}

/** By it, the store has the agent write into the transcript what must outlive the daemon. */
export interface ArtifactPersistence {
  recordEvent: (payload: object) => Promise<void>;
  recordSnapshot: (payload: object) => Promise<void>;
}

export function createSessionArtifactPersistence(
  { child }: ChannelInfo,
  sessionId: string,
): ArtifactPersistence {
  const record = (kind: 'event' | 'snapshot') => async (payload: object) => {
    const method = SERVE_CONTROL_EXT_METHODS.sessionArtifactsPersist;
    await child.request(method, { sessionId, kind, payload });
  };
  return { recordEvent: record('event'), recordSnapshot: record('snapshot') };
}
