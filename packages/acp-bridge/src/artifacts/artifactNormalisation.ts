/** Checks what tools, hooks and clients say of an artifact. What doesn't pass is refused, never mended. */
import { isAbsolute, posix, win32 } from 'node:path';
import { getArtifactIdentityKey } from '@tarn-code/core/sessions/artifactRecords/artifactId';
import {
  type ArtifactMetadata,
  isReservedWorkspaceMetadataKey,
} from '@tarn-code/core/sessions/artifactRecords/payloads';
import {
  hasRestoreUnsafeMetadata,
  hasSecretLikeUrlComponent,
} from '@tarn-code/core/sessions/artifactRecords/restoreSafety';
import { getArtifactType } from '@tarn-code/core/tools/artifact/artifactKinds';
import {
  ARTIFACT_DESCRIPTION_MAX_LENGTH,
  ARTIFACT_TITLE_MAX_LENGTH,
  ARTIFACT_WORKSPACE_PATH_MAX_LENGTH,
  validateManagedId,
  validateMetadata,
  validateString,
} from '@tarn-code/core/tools/artifact/artifactText';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import type { ArtifactRetention, PublicArtifact } from './artifactRecords.ts';

/**
 * The store tells a refusal from any other failure by this class: describeRefusedInput turns it
 * into a warning and throws everything else on. `field` stays undefined when no single member is
 * at fault, as when all three places are absent.
 */
export class SessionArtifactValidationError extends Error {
  override name = 'SessionArtifactValidationError';
  readonly field: string | undefined;

  constructor(message: string, field?: string) {
    super(message);
    this.field = field;
  }
}

/** What a client sends. All members but these are dropped. */
export function pickArtifactInput(given: Readonly<Record<string, unknown>>): ArtifactInputFields {
  // A null is kept here and judged later: an optional text such as `description` takes it as not
  // given, while `retention` or `sizeBytes` refuse it.
  const names = ARTIFACT_INPUT_FIELDS.filter(name => given[name] !== undefined);
  return Object.fromEntries(names.map(name => [name, given[name]]));
}

/**
 * The type below is derived from this list, so a name added here passes the filter and is known to
 * the type at once. It has no effect until normalizeArtifact reads it.
 */
const ARTIFACT_INPUT_FIELDS = [
  ...(['title', 'kind', 'storage', 'description', 'workspacePath', 'managedId'] as const),
  ...(['url', 'mimeType', 'sizeBytes', 'metadata', 'retention', 'clientRetained'] as const),
];

/**
 * The values stay unknown because picking checks names alone; normalizeArtifact does the checking.
 */
export type ArtifactInputFields = Partial<Record<(typeof ARTIFACT_INPUT_FIELDS)[number], unknown>>;

/**
 * The members can be written to on purpose: for a file, the store's inspect later replaces
 * `workspacePath` and `identityKey` by what it found on disk.
 */
export interface NormalizedArtifact
  extends Pick<
    PublicArtifact,
    'kind' | 'storage' | 'title' | 'description' | 'workspacePath' | 'managedId' | 'url'
  > {
  mimeType?: string | undefined;
  sizeBytes?: number | undefined;
  metadata?: ArtifactMetadata | undefined;
  retention: ArtifactRetention;
  /**
   * Keeps apart "restorable because nothing was said" and "restorable because somebody asked".
   * Merging, tombstones and sticky marks in the store all depend on that difference.
   */
  retentionExplicit: boolean;
  /**
   * Undefined means that nothing was said; merge then keeps the earlier answer, which a false
   * would overwrite.
   */
  clientRetained?: boolean | undefined;
  identityKey: string;
}

/** `isPublished`: it comes from the tool that publishes pages, whose addresses can be relied on. */
export function normalizeArtifact(
  input: ArtifactInputFields,
  { isPublished }: { isPublished: boolean },
): NormalizedArtifact {
  const { sizeBytes, clientRetained } = input;
  const managedId = normalizeManagedId(input.managedId);
  // Undefined means there is no path, but a path that is given and blank is an error: ' ' ends in
  // "workspacePath is required" and does not fall back to the url.
  const workspacePath =
    input.workspacePath === undefined ? undefined : normalizeWorkspacePath(input.workspacePath);
  const url = input.url === undefined ? undefined : normalizeArtifactUrl(input.url, isPublished);
  const place = { workspacePath, managedId, url };
  // Taken from the normalised place, so that './a.md' and 'a.md' come to the same key.
  const identityKey = getArtifactIdentityKey(place);
  if (identityKey === undefined) {
    throw new SessionArtifactValidationError(
      'artifact identity requires workspacePath, managedId, or url',
    );
  }
  // Inference yields 'published' for the publisher alone, so the check below can only hit a caller
  // who asked for that storage by name.
  const storage = normalizeStorage(input.storage) ?? inferStorage(place, isPublished);
  if (storage === 'published' && !isPublished) {
    throw new SessionArtifactValidationError(
      'storage published is reserved for the publisher',
      'storage',
    );
  }
  // Zero is a valid size. 1.5, -1, the string '12' and 2 ** 53 are refused, since isSafeInteger
  // converts nothing.
  const isCount = Number.isSafeInteger(sizeBytes) && Number(sizeBytes) >= 0;
  if (sizeBytes !== undefined && !isCount) {
    throw new SessionArtifactValidationError('sizeBytes must be a whole number', 'sizeBytes');
  }
  if (clientRetained !== undefined && typeof clientRetained !== 'boolean') {
    throw new SessionArtifactValidationError('clientRetained must be a boolean', 'clientRetained');
  }
  // The page lies on this machine alone, and the transcript gives no such address back.
  const isLocalPage = url?.startsWith('file:') ?? false;
  // A file: page becomes ephemeral even where restorable was asked for, while `retentionExplicit`
  // still notes that something was asked. `sizeBytes` is left out altogether when it was not
  // given.
  return {
    ...place,
    identityKey,
    storage,
    title: normalizeString(input.title, 'title', ARTIFACT_TITLE_MAX_LENGTH, true) ?? '',
    description: normalizeString(
      input.description,
      'description',
      ARTIFACT_DESCRIPTION_MAX_LENGTH,
      false,
    ),
    kind: normalizeKind(input.kind) ?? inferKind(storage, place),
    mimeType: normalizeString(input.mimeType, 'mimeType', MIME_TYPE_MAX_LENGTH, false),
    ...(isCount && { sizeBytes: Number(sizeBytes) }),
    metadata: normalizeMetadata(input.metadata),
    retention: isLocalPage ? 'ephemeral' : normalizeRetention(input.retention),
    retentionExplicit: input.retention !== undefined,
    clientRetained,
  };
}

/**
 * Undefined, null and blank text all count as not given: an error when required, otherwise
 * undefined. With `isRequired` set the result is a non-empty string, so the `?? ''` at such calls
 * merely satisfies the type.
 */
export function normalizeString(
  value: unknown,
  field: string,
  maxLength: number,
  isRequired: boolean,
): string | undefined {
  if (value !== undefined && value !== null && typeof value !== 'string') {
    throw new SessionArtifactValidationError(`${field} must be a string`, field);
  }
  const text = value?.trim();
  if (!text) {
    if (isRequired) throw new SessionArtifactValidationError(`${field} is required`, field);
    return undefined;
  }
  // Checked after trimming, so blanks around the text do not use up the allowed length.
  assertValid(validateString(text, field, maxLength, false), field);
  return text;
}

function normalizeManagedId(value: unknown): string | undefined {
  const id = normalizeString(value, 'managedId', MANAGED_ID_MAX_LENGTH, false);
  if (id !== undefined) assertValid(validateManagedId(id), 'managedId');
  return id;
}

/** Whether the file is there, and where a link leads, is seen later. */
export function normalizeWorkspacePath(value: unknown): string {
  const field = 'workspacePath';
  const given = normalizeString(value, field, ARTIFACT_WORKSPACE_PATH_MAX_LENGTH, true) ?? '';
  // Outside Windows a backslash is an ordinary character in a file name and has to stay.
  const path = process.platform === 'win32' ? given.replaceAll('\\', '/') : given;
  // Windows forms are refused on each platform, so 'C:/x' fails on Linux too. The pattern adds
  // drive-relative paths such as 'c:x', which win32.isAbsolute does not count as absolute.
  if (isAbsolute(path) || win32.isAbsolute(path) || /^[a-z]:/i.test(path)) {
    throw new SessionArtifactValidationError(`${field} must be relative to the workspace`, field);
  }
  // Dots are resolved before the check: 'a/../b/' becomes 'b', 'a/..' becomes '.', and '../x'
  // keeps its dots and is caught. A file named '..x' passes, because the test looks for '../' with
  // the slash.
  const inside = posix.normalize(path).replace(/\/$/, '');
  if (inside === '.' || inside === '..' || inside.startsWith('../')) {
    throw new SessionArtifactValidationError(`${field} must stay inside the workspace`, field);
  }
  return inside;
}

export function normalizeArtifactUrl(value: unknown, allowsFile: boolean): string {
  const text = normalizeString(value, 'url', URL_MAX_LENGTH, true) ?? '';
  // Builds the error without throwing it, so that each use reads as a throw and the compiler sees
  // the path end there.
  const fail = (message: string) => new SessionArtifactValidationError(message, 'url');
  // Without this test `new URL` would throw a TypeError, which is no validation error and would
  // fail a whole batch instead of one entry.
  if (!URL.canParse(text)) throw fail('url must be valid');
  const url = new URL(text);
  if (url.username || url.password) throw fail('url must not include credentials');
  if (hasSecretLikeUrlComponent(url)) throw fail('url must not include secret-like components');
  const isAllowed = /^https?:$/.test(url.protocol) || (allowsFile && url.protocol === 'file:');
  if (isAllowed) return url.href;
  throw fail(allowsFile ? 'url must use http, https, or file' : 'url must use http or https');
}

/**
 * Silence gives 'restorable'. Since an explicit 'restorable' looks the same afterwards,
 * normalizeArtifact notes separately whether anything was said.
 */
export function normalizeRetention(value: unknown): ArtifactRetention {
  if (value === undefined) return 'restorable';
  if (value === 'ephemeral' || value === 'restorable') return value;
  throw new SessionArtifactValidationError(
    value === 'pinned'
      ? 'pinned retention is not supported by session_artifacts_persistence'
      : 'retention must be ephemeral or restorable',
    'retention',
  );
}

function normalizeMetadata(value: unknown): ArtifactMetadata | undefined {
  assertValid(validateMetadata(value), 'metadata');
  if (!isRecord(value)) return undefined;
  // What the store itself notes of a file is nobody else's to say.
  const entries = Object.entries(value).filter(([key]) => !isReservedWorkspaceMetadataKey(key));
  const metadata = Object.fromEntries(entries) as ArtifactMetadata;
  // Looks at what is left after the reserved keys are gone, so a dropped entry cannot cause a
  // refusal here.
  if (hasRestoreUnsafeMetadata(metadata)) {
    throw new SessionArtifactValidationError(
      'metadata must not include secret-like entries',
      'metadata',
    );
  }
  // An empty object, or one with nothing but reserved keys, counts as no metadata, and a later
  // merge leaves the existing entries alone.
  return entries.length > 0 ? metadata : undefined;
}

function normalizeKind(value: unknown): PublicArtifact['kind'] | undefined {
  if (value === undefined) return undefined;
  // `find` hands back the list's own literal, which has the right type without a cast. A value of
  // another type matches nothing and is refused.
  const kind = KINDS.find(each => each === value);
  if (kind) return kind;
  throw new SessionArtifactValidationError('kind must be a supported artifact kind', 'kind');
}

function normalizeStorage(value: unknown): PublicArtifact['storage'] | undefined {
  if (value === undefined) return undefined;
  const storage = STORAGES.find(each => each === value);
  if (storage) return storage;
  throw new SessionArtifactValidationError(
    typeof value === 'string'
      ? 'storage must be workspace, external_url, managed, or published'
      : 'storage must be a string',
    'storage',
  );
}

/**
 * More than one of these may be set at once; the functions below decide which one counts.
 */
type Place = Pick<NormalizedArtifact, 'workspacePath' | 'managedId' | 'url'>;

/**
 * The order decides when several places are given: a path together with a url is 'workspace', and
 * an id together with a url is 'managed'.
 */
function inferStorage({ workspacePath, managedId }: Place, isPublished: boolean) {
  if (workspacePath) return 'workspace';
  if (managedId) return 'managed';
  return isPublished ? 'published' : 'external_url';
}

/**
 * Here the url goes before the path, unlike in inferStorage: a path with a url is stored as
 * 'workspace' but shown as 'link'. A path alone gets the kind known for its type, or 'file', and a
 * managed id alone gets 'other'.
 */
export function inferKind(
  storage: PublicArtifact['storage'],
  { workspacePath, url }: Place,
): PublicArtifact['kind'] {
  if (storage === 'published') return 'html';
  if (url) return 'link';
  return workspacePath ? (getArtifactType(workspacePath)?.kind ?? 'file') : 'other';
}

/** The tool's sentences put names into quotes, for the model. */
function assertValid(fault: string | undefined, field: string): void {
  if (fault) throw new SessionArtifactValidationError(fault.replaceAll('"', ''), field);
}

/**
 * `as const` on each part keeps the literal types, which lets normalizeKind return a kind without
 * a cast.
 */
const KINDS = [
  ...(['file', 'link', 'html', 'image', 'video', 'audio'] as const),
  ...(['pdf', 'notebook', 'document', 'other'] as const),
];
const STORAGES = ['workspace', 'external_url', 'managed', 'published'] as const;
const MANAGED_ID_MAX_LENGTH = 200;
const MIME_TYPE_MAX_LENGTH = 200;
const URL_MAX_LENGTH = 2_048;
