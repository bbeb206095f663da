/*
 * Lists, adds and removes the artifacts of a live session for a client. Each call resolves the
 * session first and then gets its store through `prepareStore`, which refuses if there is none and
 * otherwise waits for the workspace. Adding and removing share `changeArtifacts`, which runs them
 * as a session operation and publishes the changes. Listing reads the store outside such an
 * operation and publishes nothing.
 */
import type { ArtifactInputFields } from '../../artifacts/artifactNormalisation.ts';
import type { ArtifactOutcome } from '../../artifacts/sessionArtifactStore.ts';
import { publishArtifactChanges } from '../../client/artifactStorage.ts';
import type { ArtifactStore } from '../../client/sessionArtifacts.ts';
import { ServeError } from '../../errors/serveErrors.ts';
import { type BridgeState, type ClientContext, requireSession } from '../bridgeState.ts';
import { prepareArtifactWorkspace } from '../workspace/artifactWorkspace.ts';
import { runSessionOperation } from './askSession.ts';
import type { SessionEntry } from './sessionEntries.ts';

export async function getSessionArtifacts(
  state: BridgeState,
  sessionId: string,
  context?: ClientContext,
): Promise<object> {
  const { entry } = requireSession(state, sessionId, context);
  return (await prepareStore(state, entry)).list();
}

export function addSessionArtifact(
  state: BridgeState,
  sessionId: string,
  input: ArtifactInputFields,
  context?: ClientContext,
): Promise<Partial<ArtifactOutcome>> {
  // `source` and `clientId` come after the spread, so they replace whatever the input holds under
  // these names.
  return changeArtifacts(state, sessionId, context, (store, clientId) =>
    store.upsertMany([{ ...input, source: 'client', clientId }], { validationStrict: true }),
  );
}

export function removeSessionArtifact(
  state: BridgeState,
  sessionId: string,
  artifactId: string,
  context?: ClientContext,
): Promise<Partial<ArtifactOutcome>> {
  return changeArtifacts(state, sessionId, context, (store, clientId) =>
    store.remove(artifactId, { clientId }),
  );
}

function changeArtifacts(
  state: BridgeState,
  sessionId: string,
  context: ClientContext | undefined,
  change: (store: ArtifactStore, clientId: string | undefined) => Promise<ArtifactOutcome>,
): Promise<Partial<ArtifactOutcome>> {
  // This function isn't async: what `requireSession` throws reaches the caller at once, not as a
  // rejected promise.
  const { entry, clientId } = requireSession(state, sessionId, context);
  return runSessionOperation(entry, async () => {
    const store = await prepareStore(state, entry);
    const { changes, warnings, warningDetails } = await change(store, clientId);
    // Without a client the key is left out altogether instead of being set to undefined.
    const originator = clientId === undefined ? {} : { originatorClientId: clientId };
    publishArtifactChanges(entry, changes, originator);
    // An empty list of warnings drops both warning fields, so the answer is then just `{ changes
    // }`.
    return { changes, ...(warnings.length > 0 && { warnings, warningDetails }) };
  });
}

async function prepareStore(state: BridgeState, entry: SessionEntry): Promise<ArtifactStore> {
  const { artifacts } = entry;
  if (!artifacts) {
    throw new ServeError('This daemon keeps no list of artifacts.', {
      status: 501,
      code: 'artifacts_unavailable',
    });
  }
  // Comes after the check, so that no workspace is prepared for a session without a store.
  await prepareArtifactWorkspace(state, entry);
  return artifacts;
}
