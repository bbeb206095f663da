import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { invalidParams } from '../requestErrors.ts';

/**
 * What the daemon wants to have kept of a session's files and pages. Nothing is kept of a payload in
 * which anything is wrong: a change that is left out would come back as a lost file.
 */
export function parseSessionArtifactPayload(
  kind: 'event' | 'snapshot',
  payload: unknown,
  sessionId: string,
): Record<string, unknown> {
  if (!isRecord(payload)) throw invalidParams('Invalid artifact payload');
  const { v, sequence, recordedAt } = payload;
  const entries = payload[kind === 'event' ? 'changes' : 'artifacts'];
  const isValid =
    v === SESSION_ARTIFACT_PERSISTENCE_VERSION &&
    payload['sessionId'] === sessionId &&
    Number.isSafeInteger(sequence) &&
    Number(sequence) >= 0 &&
    isText(recordedAt) &&
    Array.isArray(entries) &&
    entries.length <= MAX_ENTRIES &&
    entries.every(kind === 'event' ? isChange : isArtifact);
  if (!isValid) throw invalidParams('Invalid artifact payload');
  return payload;
}

function isChange(value: unknown): boolean {
  if (!isRecord(value) || !ACTIONS.includes(String(value['action']))) return false;
  const { artifact, artifactId } = value;
  return (artifact === undefined || isArtifact(artifact)) && (isText(artifactId) || !!artifact);
}

function isArtifact(value: unknown): boolean {
  return isRecord(value) && isText(value['id']) && isText(value['title']);
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

const ACTIONS: readonly string[] = ['created', 'updated', 'removed'];
const SESSION_ARTIFACT_PERSISTENCE_VERSION = 1;
const MAX_ENTRIES = 1_000;
