import {
  type ArtifactEvent,
  type ArtifactSnapshot,
  normalizeEventPayload,
  normalizeSnapshotPayload,
  SESSION_ARTIFACT_PERSISTENCE_VERSION,
} from '@tarn-code/core/sessions/artifactRecords/payloads';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { internalError, invalidParams, sessionNotFound } from '../requestErrors.ts';
import type { Session } from '../session/acpSession.ts';

/** A daemon keeps the list of a session's artifacts; what it has to outlive stands in the transcript. */
export async function persistArtifacts(
  agent: { sessions: Map<string, Session> },
  params: Readonly<Record<string, unknown>>,
): Promise<Record<string, never>> {
  const sessionId = readText(params, 'sessionId') ?? '';
  const session = agent.sessions.get(sessionId);
  if (!session) throw sessionNotFound(sessionId);
  const { kind, payload } = params;
  const accepted =
    kind === 'event'
      ? parseSessionArtifactEventPayload(payload, sessionId)
      : kind === 'snapshot'
        ? parseSessionArtifactSnapshotPayload(payload, sessionId)
        : throwInvalidArtifacts();
  const recorder = session.config.getChatRecordingService();
  if (!recorder) throw internalError('The session is not recorded.');
  await recorder.recordSessionArtifact(
    `session_artifact_${kind as 'event' | 'snapshot'}`,
    accepted,
  );
  return {};
}

/** The writer is a program, so whatever would have to be left out is a fault of it. */
export function parseSessionArtifactEventPayload(
  payload: unknown,
  sessionId: string,
): ArtifactEvent {
  const warnings: string[] = [];
  const given = checkBase(payload, sessionId);
  const event = normalizeEventPayload(given, warnings);
  const isWhole =
    event && warnings.length === 0 && event.changes.length === count(given['changes']);
  return isWhole ? event : throwInvalidArtifacts();
}

export function parseSessionArtifactSnapshotPayload(
  payload: unknown,
  sessionId: string,
): ArtifactSnapshot {
  const warnings: string[] = [];
  const given = checkBase(payload, sessionId);
  const snapshot = normalizeSnapshotPayload(given, warnings);
  const isWhole =
    snapshot && warnings.length === 0 && snapshot.artifacts.length === count(given['artifacts']);
  return isWhole ? snapshot : throwInvalidArtifacts();
}

function checkBase(payload: unknown, sessionId: string): Record<string, unknown> {
  if (!isRecord(payload)) return throwInvalidArtifacts();
  const { v, sequence, recordedAt } = payload;
  const isValid =
    v === SESSION_ARTIFACT_PERSISTENCE_VERSION &&
    payload['sessionId'] === sessionId &&
    Number.isSafeInteger(sequence) &&
    Number(sequence) >= 0 &&
    typeof recordedAt === 'string' &&
    recordedAt !== '';
  return isValid ? payload : throwInvalidArtifacts();
}

function count(list: unknown): number {
  return Array.isArray(list) ? list.length : 0;
}

function throwInvalidArtifacts(): never {
  throw invalidParams('Invalid session artifact persist payload');
}
