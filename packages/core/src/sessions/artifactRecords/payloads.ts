/**
 * What a transcript keeps of the session's artifacts. It comes from a file, and clients show it: what
 * does not pass is left out, with a warning where something is lost.
 */
import { hasControlCharacter, hasUnsafeDisplayPayload } from '../../tools/artifact/artifactText.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';

export const SESSION_ARTIFACT_PERSISTENCE_VERSION = 1;
export const MAX_PERSISTED_ID_CHARS = 256;
export const MAX_PERSISTED_TIMESTAMP_CHARS = 64;
export const MAX_PERSISTED_FIELD_CHARS = 2_048;
export const MAX_PERSISTED_EVENT_CHANGES = 200;
export const MAX_PERSISTED_IDS = 1_000;
const MAX_METADATA_KEY_CHARS = 120;
const MAX_METADATA_BYTES = 4_096;

export const WORKSPACE_CONTENT_SHA256_METADATA_KEY = 'tarn.workspaceContent.sha256';
export const WORKSPACE_CONTENT_MTIME_MS_METADATA_KEY = 'tarn.workspaceContent.mtimeMs';
export const WORKSPACE_CONTENT_SIZE_BYTES_METADATA_KEY = 'tarn.workspaceContent.sizeBytes';

export type ArtifactMetadata = Record<string, string | number | boolean | null>;

export interface ArtifactContentRef {
  kind: 'managed_copy';
  contentId: string;
  sha256: string;
  sizeBytes: number;
  createdAt: string;
}

const KINDS = [
  ...(['file', 'link', 'html', 'image', 'video', 'audio'] as const),
  ...(['pdf', 'notebook', 'document', 'other'] as const),
];
const STORAGES = ['workspace', 'external_url', 'managed', 'published'] as const;
const SOURCES = ['tool', 'hook', 'client'] as const;
const RETENTIONS = ['ephemeral', 'restorable', 'pinned'] as const;
const TEXT_FIELDS = [
  ...(['status', 'title', 'description', 'workspacePath', 'managedId', 'url'] as const),
  ...(['mimeType', 'createdAt', 'updatedAt', 'persistedAt', 'expiresAt'] as const),
  ...(['toolCallId', 'toolName', 'hookEventName', 'clientId'] as const),
];

export interface PersistedArtifact extends Partial<Record<(typeof TEXT_FIELDS)[number], string>> {
  id: string;
  kind: (typeof KINDS)[number];
  storage: (typeof STORAGES)[number];
  source?: (typeof SOURCES)[number];
  retention?: (typeof RETENTIONS)[number];
  sizeBytes?: number;
  clientRetained?: boolean;
  metadata?: ArtifactMetadata;
  contentRef?: ArtifactContentRef;
}

const ACTIONS = ['created', 'updated', 'removed'] as const;
const REASONS = ['explicit', 'eviction', 'unpin_to_ephemeral'] as const;

export interface ArtifactChange {
  action: (typeof ACTIONS)[number];
  artifactId: string;
  artifact?: PersistedArtifact;
  reason?: (typeof REASONS)[number];
}

interface PayloadHead {
  v: typeof SESSION_ARTIFACT_PERSISTENCE_VERSION;
  sessionId: string;
  sequence: number;
  recordedAt: string;
}

export interface ArtifactEvent extends PayloadHead {
  changes: ArtifactChange[];
}

export interface ArtifactSnapshot extends PayloadHead {
  artifacts: PersistedArtifact[];
  /** Removed by the user or a client, so that no tool brings them back. */
  tombstonedIds?: string[];
  stickyEphemeralIds?: string[];
  /** What the two lists name, as it last was. */
  markerArtifacts?: PersistedArtifact[];
}

export function normalizeEventPayload(
  value: unknown,
  warnings: string[],
): ArtifactEvent | undefined {
  const payload = checkVersion(value, 'event', warnings);
  if (!payload) return undefined;
  const { changes } = payload;
  if (!Array.isArray(changes)) {
    warnings.push('skipped event record without changes array');
    return undefined;
  }
  const head = readHead(payload, 'event', warnings);
  if (!head) return undefined;
  if (changes.length > MAX_PERSISTED_EVENT_CHANGES) {
    warnings.push(`event change list truncated to ${MAX_PERSISTED_EVENT_CHANGES}`);
  }
  const read = changes.slice(0, MAX_PERSISTED_EVENT_CHANGES);
  return { ...head, changes: read.flatMap(it => normalizePersistedChange(it, warnings) ?? []) };
}

export function normalizeSnapshotPayload(
  value: unknown,
  warnings: string[],
): ArtifactSnapshot | undefined {
  const payload = checkVersion(value, 'snapshot', warnings);
  if (!payload) return undefined;
  const { artifacts, markerArtifacts } = payload;
  if (!Array.isArray(artifacts)) {
    warnings.push('skipped snapshot record without artifacts array');
    return undefined;
  }
  const head = readHead(payload, 'snapshot', warnings);
  if (!head) return undefined;
  const readAll = (list: readonly unknown[]) =>
    list.flatMap(it => normalizePersistedArtifact(it, warnings) ?? []);
  const tombstonedIds = getStringArray(payload, 'tombstonedIds');
  const stickyEphemeralIds = getStringArray(payload, 'stickyEphemeralIds');
  return {
    ...head,
    artifacts: readAll(artifacts),
    ...(tombstonedIds && { tombstonedIds }),
    ...(stickyEphemeralIds && { stickyEphemeralIds }),
    ...(Array.isArray(markerArtifacts) && { markerArtifacts: readAll(markerArtifacts) }),
  };
}

function checkVersion(
  value: unknown,
  kind: string,
  warnings: string[],
): Record<string, unknown> | undefined {
  if (!isRecord(value)) {
    warnings.push(`skipped malformed ${kind} record`);
    return undefined;
  }
  const version = SESSION_ARTIFACT_PERSISTENCE_VERSION;
  if (value['v'] === version) return value;
  warnings.push(`skipped v${value['v']} ${kind} record (expected v${version})`);
  return undefined;
}

function readHead(
  payload: Record<string, unknown>,
  kind: string,
  warnings: string[],
): PayloadHead | undefined {
  const sessionId = readBounded(payload['sessionId'], MAX_PERSISTED_ID_CHARS);
  if (sessionId === undefined) {
    warnings.push(`skipped ${kind} record without sessionId`);
    return undefined;
  }
  const recordedAt = readBounded(payload['recordedAt'], MAX_PERSISTED_TIMESTAMP_CHARS);
  const isTime = recordedAt !== undefined && Number.isFinite(Date.parse(recordedAt));
  return {
    v: SESSION_ARTIFACT_PERSISTENCE_VERSION,
    sessionId,
    sequence: isCount(payload['sequence']) ? payload['sequence'] : 0,
    recordedAt: isTime ? recordedAt : new Date(0).toISOString(),
  };
}

export function normalizePersistedChange(
  value: unknown,
  warnings: string[],
): ArtifactChange | undefined {
  if (!isRecord(value)) {
    warnings.push('skipped malformed artifact change');
    return undefined;
  }
  const action = pick(ACTIONS, value['action']);
  if (!action) {
    warnings.push('skipped artifact change with invalid action');
    return undefined;
  }
  const given = value['artifact'];
  const artifact = given === undefined ? undefined : normalizePersistedArtifact(given, warnings);
  const artifactId = readBounded(value['artifactId'], MAX_PERSISTED_ID_CHARS) ?? artifact?.id;
  if (artifactId === undefined) {
    warnings.push('skipped artifact change without artifactId');
    return undefined;
  }
  const reason = pick(REASONS, value['reason']);
  return { action, artifactId, ...(artifact && { artifact }), ...(reason && { reason }) };
}

function normalizePersistedArtifact(
  value: unknown,
  warnings: string[],
): PersistedArtifact | undefined {
  const id = readBounded(isRecord(value) ? value['id'] : undefined, MAX_PERSISTED_ID_CHARS);
  const storage = isRecord(value) ? pick(STORAGES, value['storage']) : undefined;
  if (!isRecord(value) || id === undefined || !storage) {
    warnings.push('skipped malformed artifact');
    return undefined;
  }
  const texts = TEXT_FIELDS.flatMap(name => {
    const text = readBounded(value[name], MAX_PERSISTED_FIELD_CHARS);
    const isSafe = text !== undefined && !isUnsafe(text, name === 'description');
    return isSafe ? [[name, text] as const] : [];
  });
  const { sizeBytes, clientRetained } = value;
  const source = pick(SOURCES, value['source']);
  const retention = pick(RETENTIONS, value['retention']);
  const metadata = normalizeMetadata(value['metadata'], warnings, id);
  const contentRef = normalizeContentRef(value['contentRef']);
  return {
    id,
    kind: pick(KINDS, value['kind']) ?? 'other',
    storage,
    ...Object.fromEntries(texts),
    ...(source && { source }),
    ...(retention && { retention }),
    ...(isCount(sizeBytes) && { sizeBytes }),
    ...(typeof clientRetained === 'boolean' && { clientRetained }),
    ...(metadata && { metadata }),
    ...(contentRef && { contentRef }),
  };
}

export function normalizeContentRef(value: unknown): ArtifactContentRef | undefined {
  if (!isRecord(value) || value['kind'] !== 'managed_copy') return undefined;
  const contentId = readBounded(value['contentId'], MAX_PERSISTED_FIELD_CHARS);
  const createdAt = readBounded(value['createdAt'], MAX_PERSISTED_TIMESTAMP_CHARS);
  const sha256 = readText(value, 'sha256');
  const { sizeBytes } = value;
  if (contentId === undefined || !/^[A-Za-z0-9_-]{1,128}$/.test(contentId)) return undefined;
  if (createdAt === undefined || !isSha256(sha256) || !isCount(sizeBytes)) return undefined;
  return { kind: 'managed_copy', contentId, sha256, sizeBytes, createdAt };
}

/** Too much of it is dropped whole: half of it might mean something else. */
export function normalizeMetadata(
  value: unknown,
  warnings: string[],
  artifactId: string,
): ArtifactMetadata | undefined {
  if (!isRecord(value)) return undefined;
  const kept = Object.entries(value).filter(
    (entry): entry is [string, ArtifactMetadata[string]] =>
      isKeptKey(entry[0]) && isKeptValue(entry[0], entry[1]),
  );
  if (kept.length === 0) return undefined;
  const metadata = Object.fromEntries(kept);
  if (metadataBudgetBytes(metadata) <= MAX_METADATA_BYTES) return metadata;
  warnings.push(`skipped oversized metadata for artifact ${artifactId}`);
  return undefined;
}

function isKeptKey(key: string): boolean {
  const isPrototype = key === '__proto__' || key === 'constructor' || key === 'prototype';
  return !isPrototype && key.length <= MAX_METADATA_KEY_CHARS && !isUnsafe(key);
}

function isKeptValue(key: string, value: unknown): boolean {
  if (isReservedWorkspaceMetadataKey(key)) return isWorkspaceContentMetadataEntry(key, value);
  if (typeof value === 'string') return !isUnsafe(value);
  return value === null || typeof value === 'number' || typeof value === 'boolean';
}

/** What the store itself has added is no burden of the user. */
export function metadataBudgetBytes(
  metadata: ArtifactMetadata,
  budget: 'persisted' | 'user' = 'persisted',
): number {
  const counted = Object.entries(metadata).filter(
    ([key, value]) => budget === 'user' || !isWorkspaceContentMetadataEntry(key, value),
  );
  return Buffer.byteLength(JSON.stringify(Object.fromEntries(counted)));
}

export function isReservedWorkspaceMetadataKey(key: string): boolean {
  return WORKSPACE_CONTENT_ENTRIES.has(key);
}

export function isWorkspaceContentMetadataEntry(key: string, value: unknown): boolean {
  return WORKSPACE_CONTENT_ENTRIES.get(key)?.(value) ?? false;
}

const WORKSPACE_CONTENT_ENTRIES: ReadonlyMap<string, (value: unknown) => boolean> = new Map([
  [WORKSPACE_CONTENT_SHA256_METADATA_KEY, isSha256],
  [WORKSPACE_CONTENT_MTIME_MS_METADATA_KEY, (value: unknown) => Number.isFinite(value)],
  [WORKSPACE_CONTENT_SIZE_BYTES_METADATA_KEY, isCount],
]);

/** Ids are listed from the oldest on, so the last ones count most. */
export function getStringArray(
  record: Record<string, unknown>,
  key: string,
  maxItems = MAX_PERSISTED_IDS,
  maxLength = MAX_PERSISTED_ID_CHARS,
): string[] | undefined {
  const { [key]: list } = record;
  if (!Array.isArray(list)) return undefined;
  const texts = list.filter(it => typeof it === 'string' && it.length <= maxLength);
  return texts.length > 0 ? texts.slice(-maxItems) : undefined;
}

function pick<Value extends string>(allowed: readonly Value[], value: unknown): Value | undefined {
  return allowed.find(it => it === value);
}

function readBounded(value: unknown, maxLength: number): string | undefined {
  const isFitting = typeof value === 'string' && value !== '' && value.length <= maxLength;
  return isFitting ? value : undefined;
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[\da-f]{64}$/.test(value);
}

function isUnsafe(text: string, allowsLines = false): boolean {
  return hasControlCharacter(text, allowsLines) || hasUnsafeDisplayPayload(text);
}
