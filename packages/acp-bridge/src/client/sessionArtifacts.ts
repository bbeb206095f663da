/** What tools and hooks have made, on its way from an update of the agent to the store of the session. */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { SessionArtifactStore } from '../artifacts/sessionArtifactStore.ts';

/** As the agent has given it. The store checks and completes it. */
export interface ArtifactInput extends Partial<Record<ArtifactField, unknown>> {
  source: 'tool' | 'hook';
  toolCallId?: string;
  toolName?: string;
}

const ARTIFACT_FIELDS = [
  ...(['title', 'kind', 'storage', 'description', 'workspacePath', 'managedId'] as const),
  ...(['url', 'mimeType', 'sizeBytes', 'metadata', 'retention'] as const),
] as const;
type ArtifactField = (typeof ARTIFACT_FIELDS)[number];

/** Keeps the artifacts of one session. */
export type ArtifactStore = Pick<
  SessionArtifactStore,
  'inputBatchLimit' | 'upsertMany' | 'restore' | 'list' | 'remove'
>;

export interface ArtifactStoreOptions {
  /** They come from the tool that publishes pages, whose addresses can be relied on. */
  trustedPublisher: boolean;
}

/** In whose turn something was made. */
export interface TurnAttribution {
  promptId?: string;
  originatorClientId?: string;
}

export interface ArtifactBatch {
  artifacts: ArtifactInput[];
  options: ArtifactStoreOptions;
  turn: TurnAttribution;
}

interface ExtractionContext {
  sessionId: string;
  limit: number;
  log: (line: string) => void;
}

/** Those of a call that has ended; until then they may still change. */
export function extractSessionUpdateArtifacts(
  update: unknown,
  context: ExtractionContext,
): ArtifactInput[] {
  const meta = readMember(update, '_meta');
  const raw = readMember(meta, 'artifacts');
  const hasEnded =
    readText(update, 'sessionUpdate') === 'tool_call_update' &&
    ENDED.includes(readText(update, 'status') ?? '');
  if (!Array.isArray(raw) || !hasEnded) return [];
  const [toolCallId, toolName] = [readText(update, 'toolCallId'), readText(meta, 'toolName')];
  return extractCappedArtifactInputs(raw, 'tool', context, record => ({
    ...artifactPayloadFields(record),
    source: 'tool',
    ...(toolCallId !== undefined && { toolCallId }),
    ...(toolName !== undefined && { toolName }),
  }));
}

export function extractHookArtifacts(params: unknown, context: ExtractionContext): ArtifactInput[] {
  const raw = readMember(params, 'artifacts');
  const [toolCallId, toolName] = [readText(params, 'toolCallId'), readText(params, 'toolName')];
  return extractCappedArtifactInputs(Array.isArray(raw) ? raw : [], 'hook', context, record => ({
    ...artifactPayloadFields(record),
    source: 'hook',
    ...(toolCallId !== undefined && { toolCallId }),
    ...(toolName !== undefined && { toolName }),
  }));
}

function extractCappedArtifactInputs(
  raw: readonly unknown[],
  source: ArtifactInput['source'],
  { sessionId, limit, log }: ExtractionContext,
  convert: (record: Record<string, unknown>) => ArtifactInput,
): ArtifactInput[] {
  const inputs: ArtifactInput[] = [];
  for (const [index, record] of raw.entries()) {
    const note = (reason: string, more: string) =>
      log(
        `[artifacts] session=${sessionId} action=dropped reason=${reason} source=${source} ${more}`,
      );
    if (!isRecord(record)) {
      note('malformed', `index=${index}`);
    } else if (inputs.length < limit) {
      inputs.push(convert(record));
    } else {
      note('"artifact batch limit exceeded"', `dropped=${raw.length - index}`);
      break;
    }
  }
  return inputs;
}

function artifactPayloadFields(record: Record<string, unknown>) {
  return Object.fromEntries(
    ARTIFACT_FIELDS.flatMap(name => (record[name] === undefined ? [] : [[name, record[name]]])),
  ) as Partial<Record<ArtifactField, unknown>>;
}

/** Clients learn of artifacts from the session's store, not from the update that has brought them. */
export function sanitizeSessionUpdateArtifacts<Update>(update: Update): Update {
  const meta = readMember(update, '_meta');
  if (!isRecord(update) || !isRecord(meta) || !Array.isArray(meta['artifacts'])) return update;
  const { artifacts: _artifacts, ..._meta } = meta;
  return { ...update, _meta };
}

const ENDED = ['completed', 'failed', 'cancelled'];
