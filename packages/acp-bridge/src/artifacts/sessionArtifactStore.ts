/*
 * Holds the artifacts of one session in memory and writes those that are to last into the
 * transcript. Listing, upserting and removing run one at a time through a queue, while restore
 * works outside it and has to come first. An upsert checks the input, looks at the file, finds the
 * artifact by its id and creates or merges it. The batch then evicts what exceeds the limit and
 * settles: it saves, downgrades to ephemeral if saving fails, and tells the memory. Later upserts
 * ask that memory, so that a user's removal or unpinning holds.
 */
import { isDeepStrictEqual } from 'node:util';
import { stableSessionArtifactId } from '@tarn-code/core/sessions/artifactRecords/artifactId';
import {
  metadataBudgetBytes,
  normalizeSnapshotPayload,
} from '@tarn-code/core/sessions/artifactRecords/payloads';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ArtifactPersistence } from '../bridge/workspace/artifactWorkspace.ts';
import { ServeError } from '../errors/serveErrors.ts';
import { selectEvictionCandidate } from './artifactEviction.ts';
import {
  describeContent,
  inspectWorkspaceFile,
  isWorkspaceContentChanged,
} from './artifactFiles.ts';
import { ArtifactMemory } from './artifactMemory.ts';
import {
  type ArtifactInputFields,
  type NormalizedArtifact,
  normalizeArtifact,
  SessionArtifactValidationError,
} from './artifactNormalisation.ts';
import { ArtifactRecorder } from './artifactPersistence.ts';
import {
  type ArtifactChange,
  type PublicArtifact,
  type RemovalReason,
  type StoredArtifact,
  toPersistedArtifact,
  toPublicArtifact,
} from './artifactRecords.ts';
import {
  type ArtifactWarning,
  describeRefusedInput,
  describeRestoreWarning,
  describeUnsavedArtifacts,
  describeUnsavedRemoval,
} from './artifactWarnings.ts';

/**
 * `source` and `clientId` are not among the fields that pickArtifactInput lets through, so the
 * caller has to set them itself.
 */
export interface SessionArtifactInput extends ArtifactInputFields {
  source: StoredArtifact['source'];
  toolCallId?: string | undefined;
  toolName?: string | undefined;
  hookEventName?: string | undefined;
  /** Of a client: who it is. */
  clientId?: string | undefined;
}

export interface UpsertOptions {
  /** They come from the tool that publishes pages. */
  trustedPublisher?: boolean;
  /** One that doesn't pass fails the call. Otherwise it is left out, with a warning. */
  validationStrict?: boolean;
}

/**
 * `warnings` holds the messages of `warningDetails` in the same order.
 */
export interface ArtifactOutcome {
  changes: ArtifactChange[];
  warnings: string[];
  warningDetails: ArtifactWarning[];
}

interface StoreOptions {
  sessionId: string;
  workspaceCwd: string;
  persistence: ArtifactPersistence;
  log: (line: string) => void;
}

/** What a session has brought about. The same file, page or resource is always the same artifact. */
export class SessionArtifactStore {
  readonly inputBatchLimit = 50;
  private readonly sessionId: string;
  private readonly workspaceCwd: string;
  private readonly recorder: ArtifactRecorder;
  private readonly memory: ArtifactMemory;
  private readonly log: (action: string, details: string) => void;
  /** In the order in which they were first told. */
  private readonly artifacts = new Map<string, StoredArtifact>();
  /**
   * Set by restore and repeated in each answer of list.
   */
  private restoreWarnings: ArtifactWarning[] = [];
  /**
   * Counts up for restored and new artifacts alike and is never set back, so no two share a
   * number. A merged artifact keeps the one it has.
   */
  private insertSeq = 0;
  /**
   * The end of the chain of calls; it never rejects, see enqueue.
   */
  private queue: Promise<unknown> = Promise.resolve();

  constructor({ sessionId, workspaceCwd, persistence, log }: StoreOptions) {
    this.sessionId = sessionId;
    this.workspaceCwd = workspaceCwd;
    this.log = (action, details) =>
      log(`[artifacts] session=${sessionId} action=${action} ${details}`);
    this.recorder = new ArtifactRecorder(sessionId, persistence, this.log);
    this.memory = new ArtifactMemory(this.log);
  }

  /**
   * What the transcript says of a session that comes back. Called before anything else is told of it.
   * `found`: what was wrong with it when the agent read it.
   */
  restore(payload: unknown, found?: unknown): void {
    const warnings = Array.isArray(found) ? found.map(String) : [];
    // The same array is passed in and read only afterwards, so anything added to it there is
    // reported along with what the agent found.
    const snapshot = normalizeSnapshotPayload(payload, warnings);
    this.restoreWarnings = warnings.map(describeRestoreWarning);
    for (const warning of warnings) this.log('restore_warning', JSON.stringify(warning));
    // Without a usable snapshot the store starts empty, but the warnings above are already kept
    // for list.
    if (!snapshot) return;
    // The next record then gets the number after the snapshot's.
    this.recorder.continueAfter(snapshot.sequence);
    const { recordedAt, tombstonedIds = [], stickyEphemeralIds = [] } = snapshot;
    for (const { id, title, createdAt, updatedAt, status, ...rest } of snapshot.artifacts) {
      // The order of members matters: `source` and `clientRetained` are defaults that saved values
      // replace, while everything after `rest` wins over what was saved. `retentionExplicit`
      // starts as false, because the transcript does not say whether anybody asked. The numbers
      // from `insertSeq` keep the order of the snapshot.
      this.artifacts.set(id, {
        source: 'tool',
        clientRetained: false,
        ...rest,
        id,
        title: title ?? id,
        status: status === 'missing' ? status : 'available',
        retention: 'restorable',
        createdAt: createdAt ?? recordedAt,
        updatedAt: updatedAt ?? recordedAt,
        restoreState: 'restored',
        insertSeq: this.insertSeq++,
        retentionExplicit: false,
      });
    }
    // Marks are saved as ids, with their artifacts in a separate list. An id without an artifact
    // still works as a mark.
    const markers = new Map(snapshot.markerArtifacts?.map(it => [it.id, it]));
    // Put in directly and in the saved order, so that the oldest mark is still the first to be
    // forgotten.
    for (const id of tombstonedIds) this.memory.tombstones.set(id, { artifact: markers.get(id) });
    for (const id of stickyEphemeralIds) {
      this.memory.stickyEphemeral.set(id, { artifact: markers.get(id) });
    }
  }

  list() {
    return this.enqueue(async () => {
      for (const artifact of this.artifacts.values()) await this.refreshStatus(artifact);
      // Must follow the refresh, since it goes by the status that was found just now.
      await this.forgetVanished();
      // Sorted by number, because the map's own order can differ: forgetVanished puts artifacts
      // back at its end when saving fails.
      return {
        v: 1,
        sessionId: this.sessionId,
        artifacts: [...this.artifacts.values()]
          .sort((a, b) => a.insertSeq - b.insertSeq)
          .map(toPublicArtifact),
        generatedAt: new Date().toISOString(),
        limits: { maxArtifacts: MAX_ARTIFACTS },
        ...(this.restoreWarnings.length > 0 && {
          warnings: this.restoreWarnings.map(({ message }) => message),
          warningDetails: this.restoreWarnings,
        }),
      };
    });
  }

  upsertMany(
    inputs: readonly SessionArtifactInput[],
    { trustedPublisher = false, validationStrict = false }: UpsertOptions = {},
  ): Promise<ArtifactOutcome> {
    return this.enqueue(async () => {
      const warnings: ArtifactWarning[] = [];
      // One change for each artifact, whatever number of entries speak of it; the last state
      // replaces the earlier one.
      const changes = new Map<string, ArtifactChange>();
      for (const input of inputs) {
        try {
          // Awaited one by one, so that the second entry for a file finds the artifact which the
          // first has made.
          const change = await this.upsert(input, trustedPublisher);
          if (!change) continue;
          // Of one that was made in this very batch, others hear once.
          const isNew = changes.get(change.artifactId)?.action === 'created';
          // Created and then updated in one batch is reported as 'created' with its final content.
          changes.set(change.artifactId, isNew ? { ...change, action: 'created' } : change);
        } catch (error) {
          if (validationStrict) throw error;
          warnings.push(describeRefusedInput(error));
        }
      }
      // Eviction waits until the whole batch is in, and its removals come after the other changes.
      // An artifact from this very batch can therefore be among them.
      return this.settle([...changes.values(), ...this.evict()], warnings);
    });
  }

  remove(artifactId: string, { clientId }: { clientId?: string | undefined } = {}) {
    return this.enqueue(async () => {
      const artifact = this.artifacts.get(artifactId);
      // An unknown id is no error but an empty outcome, so a removal can be repeated.
      if (!artifact) return this.settle([], []);
      // Throws before anything is touched, so a denied removal leaves the artifact where it was.
      this.denyCrossClientMutation('remove', artifact, clientId);
      const removal = this.takeOut(artifact, 'explicit');
      // The tombstone is kept in the owner's name, or in the remover's if there is no owner. That
      // is the client which may later bring the artifact back.
      return this.settle([removal], [], artifact.clientId ?? clientId);
    });
  }

  private async upsert(
    input: SessionArtifactInput,
    isPublished: boolean,
  ): Promise<ArtifactChange | undefined> {
    const { source, clientId } = input;
    const normalized = normalizeArtifact(input, { isPublished });
    // Has to come before findTarget: it may replace the identity key by that of the file a link
    // leads to.
    const file = await this.inspect(normalized);
    const { id, existing } = this.findTarget(normalized);
    // Tools and hooks skip this block: they may update what a client owns and bring back what was
    // removed.
    if (source === 'client') {
      if (existing) this.denyCrossClientMutation('update', existing, clientId);
      // What somebody has removed comes back only when the same client says so.
      const tombstone = this.memory.tombstones.get(id);
      // Naming a retention is what counts as doing it on purpose. Simply sending the artifact
      // again is not enough.
      const isMeant = normalized.retentionExplicit && tombstone?.clientId === clientId;
      // Undefined means no change; the caller gets neither an error nor a warning.
      if (tombstone && !isMeant) return undefined;
    }
    // Once unpinned, an artifact stays ephemeral against the mere default 'restorable'. An
    // explicit retention overrides the mark, and the memory drops it when the change is noted as
    // restorable.
    const isSticky = this.memory.stickyEphemeral.has(id) && !normalized.retentionExplicit;
    const now = new Date().toISOString();
    const next = existing
      ? merge(existing, normalized, input)
      : create(id, normalized, input, now, this.insertSeq++);
    // What the disk shows wins over what was told, in size, status and metadata. For a missing
    // file there is no new size or metadata, so the told or earlier ones stay.
    if (file) Object.assign(next, file, { metadata: { ...next.metadata, ...file.metadata } });
    if (isSticky && next.retention !== 'ephemeral') {
      next.retention = 'ephemeral';
      next.persistenceWarning = 'sticky_override_active';
    }
    // Stored even if clients will see no difference, since hidden members such as `observed` may
    // be new. `existing` remains untouched for the comparison below.
    this.artifacts.set(id, next);
    if (!existing) return { action: 'created', artifactId: id, artifact: toPublicArtifact(next) };
    if (isDeepStrictEqual(toPublicArtifact(existing), toPublicArtifact(next))) return undefined;
    // Set after the comparison; a new time before it would make each repetition look like a
    // change.
    next.updatedAt = now;
    // Both are needed: the artifact was meant to last, and a save has in fact succeeded.
    const wasDurable = existing.retention === 'restorable' && existing.persistedAt !== undefined;
    // The transcript must hear of this at once. An 'updated' change to an ephemeral artifact is
    // not durable, so settle would skip it and the saved entry would come back with the session.
    if (wasDurable && next.retention === 'ephemeral') {
      const artifact = toPublicArtifact(next);
      await this.saveUnpinning({ action: 'removed', artifactId: id, artifact });
    }
    return { action: 'updated', artifactId: id, artifact: toPublicArtifact(next) };
  }

  /** A page that was known by its address alone is the one that is published now. */
  private findTarget({ identityKey, storage, url }: NormalizedArtifact) {
    // Depends on session and identity alone, so telling of the same thing again leads to the same
    // artifact.
    const id = stableSessionArtifactId(this.sessionId, identityKey);
    const existing = this.artifacts.get(id);
    if (existing || storage !== 'published' || url === undefined) return { id, existing };
    // A page may now be published with a further identity, such as a managed id, and so get
    // another key. The second lookup finds the entry made earlier from its address.
    const known = this.artifacts.get(stableSessionArtifactId(this.sessionId, `url:${url}`));
    // The known id is kept, so clients see an update and not a second artifact.
    return known ? { id: known.id, existing: known } : { id, existing };
  }

  /**
   * Gives what the disk says of the file, or undefined if there is no path. It also changes
   * `normalized`, on which findTarget relies afterwards.
   */
  private async inspect(
    normalized: NormalizedArtifact,
  ): Promise<Pick<StoredArtifact, 'status' | 'observed' | 'sizeBytes' | 'metadata'> | undefined> {
    const { workspacePath } = normalized;
    if (workspacePath === undefined) return undefined;
    const found = await inspectWorkspaceFile(this.workspaceCwd, workspacePath).catch(error => {
      // Turned into a validation error so that, in a batch that isn't strict, an unreadable file
      // costs its own entry and not the others.
      throw new SessionArtifactValidationError(
        `workspacePath could not be inspected: ${getErrorMessage(error)}`,
        'workspacePath',
      );
    });
    // normalizeWorkspacePath sees only the text of the path; a link that leads out of the
    // workspace shows here.
    if (found.status === 'outside') {
      throw new SessionArtifactValidationError(
        'workspacePath must stay inside the workspace',
        'workspacePath',
      );
    }
    // A file that isn't there is accepted and recorded as missing, under the path that was told.
    if (found.status === 'missing') return { status: 'missing', observed: undefined };
    const { observed } = found;
    // From here on the artifact goes by the path that was found, so a link and its target are one
    // artifact.
    normalized.workspacePath = found.workspacePath;
    normalized.identityKey = `workspace:${found.workspacePath}`;
    const { sizeBytes } = observed;
    return { status: 'available', observed, sizeBytes, metadata: describeContent(observed) };
  }

  private async refreshStatus(artifact: StoredArtifact): Promise<void> {
    const { workspacePath, observed, metadata } = artifact;
    if (workspacePath === undefined) return;
    // A failed look counts as missing, but marked unreadable, so that a passing disk error does
    // not make forgetVanished drop the artifact.
    const found = await inspectWorkspaceFile(this.workspaceCwd, workspacePath, observed).catch(
      () => ({ status: 'missing', isUnreadable: true }) as const,
    );
    if (found.status === 'available') {
      artifact.observed = found.observed;
      artifact.isUnreadable = false;
      // Compares with the metadata noted at the last upsert, which is not renewed here. The
      // artifact therefore stays 'changed' until somebody tells of the file again.
      const isChanged = isWorkspaceContentChanged(metadata, found.observed);
      artifact.status = isChanged ? 'changed' : 'available';
    } else {
      artifact.status = 'missing';
      // A path that now leads outside is missing without being unreadable, so it may be forgotten.
      artifact.isUnreadable = found.status === 'missing' && found.isUnreadable;
    }
  }

  /** A file that nobody has recorded on purpose, and that is gone, was a passing one. */
  private async forgetVanished(): Promise<void> {
    const vanished = [...this.artifacts.values()].filter(
      ({ status, isUnreadable, source, toolName, clientRetained }) =>
        status === 'missing' &&
        !isUnreadable &&
        source === 'tool' &&
        toolName !== ToolNames.RECORD_ARTIFACT &&
        !clientRetained,
    );
    if (vanished.length === 0) return;
    // Taken out before saving, because a snapshot written during the save lists whatever is still
    // in the map. These removals are not noted in the memory, so the file is welcome again later.
    const removals = vanished.map(artifact => this.takeOut(artifact, 'eviction'));
    try {
      await this.save(removals);
    } catch (error) {
      // Put back so that the live list and the transcript agree; the next list tries again. A
      // failed snapshot does not lead here, as the recorder handles that itself.
      for (const artifact of vanished) this.artifacts.set(artifact.id, artifact);
      const ids = JSON.stringify(vanished.map(({ id }) => id));
      const reason = JSON.stringify(getErrorMessage(error));
      this.log('vanish_forget_failed', `artifactIds=${ids} reason=${reason}`);
    }
  }

  private evict(): ArtifactChange[] {
    const removals: ArtifactChange[] = [];
    while (this.artifacts.size > MAX_ARTIFACTS) {
      const oldestFirst = [...this.artifacts.values()].sort((a, b) => a.insertSeq - b.insertSeq);
      const candidate = selectEvictionCandidate(oldestFirst);
      // If no candidate is offered, the store stays above the limit rather than loop forever.
      if (!candidate) break;
      removals.push(this.takeOut(candidate, 'eviction'));
    }
    return removals;
  }

  private takeOut(artifact: StoredArtifact, reason: RemovalReason): ArtifactChange {
    this.artifacts.delete(artifact.id);
    // In the copy, `updatedAt` is the time of the removal; the stored artifact keeps its own,
    // which matters if it is put back.
    const last = { ...toPublicArtifact(artifact), updatedAt: new Date().toISOString() };
    return { action: 'removed', artifactId: artifact.id, artifact: last, reason };
  }

  /** Saves what is to last. When that fails, it counts for the live session all the same. */
  private async settle(
    changes: ArtifactChange[],
    warningDetails: ArtifactWarning[],
    removedBy?: string,
  ): Promise<ArtifactOutcome> {
    // The filtered list shares its objects with `changes`, so what save and downgrade write into a
    // change also shows in the outcome.
    const durable = changes.filter(isDurable);
    try {
      await this.save(durable);
    } catch (error) {
      this.log('persist_failed', `reason=${JSON.stringify(getErrorMessage(error))}`);
      warningDetails.push(...this.downgrade(durable));
    }
    // Noted even when saving failed, so a removal holds for the live session. It comes after the
    // downgrade because an ephemeral artifact clears no marks, while a restorable one would.
    for (const change of changes) this.memory.note(change, removedBy);
    return { changes, warnings: warningDetails.map(({ message }) => message), warningDetails };
  }

  private async save(changes: readonly ArtifactChange[]): Promise<void> {
    if (changes.length === 0) return;
    const recordedAt = new Date().toISOString();
    // If this rejects, nothing below has run and no artifact is marked as saved.
    await this.recorder.recordChanges(changes, recordedAt);
    for (const change of changes) {
      const artifact = this.artifacts.get(change.artifactId);
      // Removed artifacts are no longer in the map and need no mark.
      if (!artifact) continue;
      // The time of the first successful save stays through later ones.
      artifact.persistedAt ??= recordedAt;
      change.artifact = toPublicArtifact(artifact);
    }
    // The function is called only when a snapshot is due, so the full list is not built for each
    // event. A failure is logged by the recorder and does not downgrade the changes just saved.
    await this.recorder.maybeRecordSnapshot(time => ({
      artifacts: [...this.artifacts.values()]
        .filter(({ retention }) => retention === 'restorable')
        .map(artifact => toPersistedArtifact(artifact, time)),
      ...this.memory.toSnapshotFields(),
    }));
  }

  /**
   * Writes the change as a removal while the artifact lives on. A failure is only logged, and the
   * mark is set either way, so that later defaults do not make the artifact last again.
   */
  private async saveUnpinning(change: ArtifactChange): Promise<void> {
    const unpinning = { ...change, reason: 'unpin_to_ephemeral' } as const;
    try {
      await this.recorder.recordChanges([unpinning], new Date().toISOString());
    } catch (error) {
      this.log('persist_failed', `reason=${JSON.stringify(getErrorMessage(error))}`);
    }
    this.memory.note(unpinning);
  }

  private downgrade(changes: readonly ArtifactChange[]): ArtifactWarning[] {
    // Split up because the two cases get different warnings. Removed ones are gone from the map,
    // so the loop below skips them.
    const [removed, kept] = [
      changes.filter(({ action }) => action === 'removed'),
      changes.filter(({ action }) => action !== 'removed'),
    ].map(list => list.map(({ artifactId }) => artifactId)) as [string[], string[]];
    for (const change of changes) {
      const artifact = this.artifacts.get(change.artifactId);
      if (!artifact) continue;
      // `retentionExplicit` is left alone, so a later upsert with the default retention can make
      // the artifact restorable again.
      artifact.retention = 'ephemeral';
      artifact.persistenceWarning = 'persistence_unavailable';
      // Otherwise clients would still see a time of saving; the next successful save sets a new
      // one.
      delete artifact.persistedAt;
      change.artifact = toPublicArtifact(artifact);
    }
    return [
      ...(kept.length > 0 ? [describeUnsavedArtifacts(kept)] : []),
      ...(removed.length > 0 ? [describeUnsavedRemoval(removed)] : []),
    ];
  }

  private denyCrossClientMutation(
    action: 'update' | 'remove',
    { id, source, clientId: owner }: StoredArtifact,
    requester: string | undefined,
  ): void {
    // Ownership protects only what a client added under its id. Artifacts from tools and hooks, or
    // without an owner, are open to each requester.
    if (source !== 'client' || owner === undefined || owner === requester) return;
    this.log(
      `${action}_denied`,
      `artifactId=${id} owner=${owner} requester=${requester ?? '<anonymous>'}`,
    );
    throw new SessionArtifactAuthorizationError(this.sessionId, id);
  }

  private enqueue<Result>(work: () => Promise<Result>): Promise<Result> {
    // Starts once the call before has ended. Work in the queue must not await another queued
    // method of this store, because both would wait for each other forever.
    const result = this.queue.then(work);
    // The chain goes on from a copy that swallows errors, so one failed call does not stop the
    // next. The caller still gets the rejection through `result`.
    this.queue = result.catch(() => {});
    return result;
  }
}

/** Whether the transcript has to know of it. */
function isDurable({ action, artifact }: ArtifactChange): boolean {
  // The second part is for an artifact that was saved once and is ephemeral now: unless its
  // removal is written, the transcript still has it.
  return (
    artifact.retention === 'restorable' || (action === 'removed' && Boolean(artifact.persistedAt))
  );
}

function create(
  id: string,
  normalized: NormalizedArtifact,
  { source, clientId, toolCallId, toolName, hookEventName }: SessionArtifactInput,
  now: string,
  insertSeq: number,
): StoredArtifact {
  // The key is dropped because `id` takes its place. Silence about `clientRetained` becomes false
  // here, whereas merge keeps the old value.
  const { identityKey: _key, clientRetained = false, ...fields } = normalized;
  return {
    ...fields,
    id,
    source,
    status: 'available',
    clientRetained,
    createdAt: now,
    updatedAt: now,
    toolCallId,
    toolName,
    hookEventName,
    clientId,
    insertSeq,
  };
}

/**
 * Returns a new object and leaves `existing` as it is, since upsert compares the two. Id, source,
 * owner, creation time and place in the list stay those of the first telling.
 */
function merge(
  existing: StoredArtifact,
  incoming: NormalizedArtifact,
  input: SessionArtifactInput,
): StoredArtifact {
  const { toolCallId, toolName, hookEventName, source } = input;
  const isExpanded = incoming.metadata?.['expandedFromDirectory'] === true;
  const isSameOrigin =
    toolName === existing.toolName &&
    source === existing.source &&
    hookEventName === existing.hookEventName;
  // No tool name, as with a client, counts as on purpose. If write_file reports a file recorded as
  // 'Plan', neither this nor the same origin applies, and the title stays.
  const isNamedOnPurpose =
    toolName === undefined || (toolName === ToolNames.RECORD_ARTIFACT && source !== 'hook');
  // A folder that is recorded, or a file that is written again, takes away no title that somebody chose.
  const isRenamed =
    incoming.storage !== 'workspace' || (!isExpanded && (isNamedOnPurpose || isSameOrigin));
  const { storage, url, managedId, clientRetained } = incoming;
  // Once somebody has chosen, the choice stays explicit through later updates that say nothing.
  const isExplicit = incoming.retentionExplicit || existing.retentionExplicit;
  // The persistence warning is cleared each time; upsert sets it anew if a sticky mark still
  // applies.
  return {
    ...existing,
    storage,
    ...(url !== undefined && { url }),
    ...(managedId !== undefined && { managedId }),
    ...(incoming.sizeBytes !== undefined && { sizeBytes: incoming.sizeBytes }),
    ...(isRenamed && {
      title: incoming.title,
      description: incoming.description ?? existing.description,
      kind: incoming.kind,
      mimeType: incoming.mimeType ?? existing.mimeType,
      toolCallId,
      toolName,
      hookEventName,
    }),
    metadata: mergeMetadata(existing, incoming, source),
    retention: mergeRetention(existing, incoming),
    retentionExplicit: isExplicit,
    persistenceWarning: undefined,
    clientRetained: clientRetained ?? existing.clientRetained,
  };
}

/**
 * An explicit word now comes first, then an earlier explicit 'ephemeral'. Failing both, one
 * 'restorable' on either side is enough, which is how an artifact recovers from a failed save.
 */
function mergeRetention(existing: StoredArtifact, incoming: NormalizedArtifact) {
  if (incoming.retentionExplicit) return incoming.retention;
  if (existing.retentionExplicit && existing.retention === 'ephemeral') return 'ephemeral';
  const isDurable = [existing.retention, incoming.retention].includes('restorable');
  return isDurable ? 'restorable' : 'ephemeral';
}

/** What was noted first stays, and only the same source may add to it. */
function mergeMetadata(
  { metadata, source }: StoredArtifact,
  incoming: NormalizedArtifact,
  incomingSource: StoredArtifact['source'],
): PublicArtifact['metadata'] {
  // A hook adds nothing, not even to an artifact that came from a hook.
  if (!incoming.metadata || incomingSource === 'hook' || incomingSource !== source) return metadata;
  // Existing entries are spread last and win: { a: 1 } met by { a: 2, b: 3 } gives { a: 1, b: 3 }.
  const merged = { ...incoming.metadata, ...metadata };
  // Above the budget the whole addition is dropped, not just the part that is too much.
  return metadataBudgetBytes(merged) <= MAX_METADATA_BYTES ? merged : metadata;
}

/**
 * No validation error, so it is not turned into a warning: one denied update fails the whole
 * upsertMany call.
 */
export class SessionArtifactAuthorizationError extends ServeError {
  override readonly name = 'SessionArtifactAuthorizationError';

  /** The owner isn't named: with its id, anybody could speak for it. */
  constructor(sessionId: string, artifactId: string) {
    super(`artifact ${artifactId} is owned by a different client`, {
      status: 403,
      code: 'SESSION_ARTIFACT_FORBIDDEN',
      fields: { sessionId, artifactId },
    });
  }
}

/**
 * Counts all artifacts, ephemeral ones too, and is told to clients by list.
 */
const MAX_ARTIFACTS = 200;
const MAX_METADATA_BYTES = 4_096;
