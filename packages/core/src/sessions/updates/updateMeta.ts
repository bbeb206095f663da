import { isRecord } from '../../utils/json/isRecord.ts';
import type { SessionUpdate } from './sessionUpdate.ts';

export interface MetaOptions {
  /** ISO 8601, or milliseconds since 1970. */
  timestamp?: string | number | undefined;
  /** The records of the transcript that the update stands for. */
  sourceRecordIds?: readonly string[] | undefined;
  /** The call under which a client shows a plan. */
  planToolCallId?: string | undefined;
  resultPreviewText?: string | undefined;
  extra?: Record<string, unknown> | undefined;
}

/** What goes beyond the protocol travels here. Nothing when there is nothing to say. */
export function buildUpdateMeta({
  timestamp,
  sourceRecordIds = [],
  planToolCallId,
  resultPreviewText,
  extra,
}: MetaOptions): Record<string, unknown> | undefined {
  const time = toTranscriptEpochMs(timestamp);
  const transcript = {
    ...(sourceRecordIds.length > 0 && { sourceRecordIds: [...new Set(sourceRecordIds)] }),
    ...(planToolCallId && { planToolCallId }),
    ...(resultPreviewText && { resultPreviewText }),
  };
  const meta = {
    ...extra,
    ...(time !== undefined && { timestamp: time }),
    ...(Object.keys(transcript).length > 0 && { tarnTranscript: transcript }),
  };
  return Object.keys(meta).length > 0 ? meta : undefined;
}

export function toTranscriptEpochMs(timestamp: unknown): number | undefined {
  const time = typeof timestamp === 'string' ? Date.parse(timestamp) : timestamp;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}

/** For an update that may have none. */
export function withMeta(options: MetaOptions): { _meta?: Record<string, unknown> } {
  const meta = buildUpdateMeta(options);
  return meta ? { _meta: meta } : {};
}

/** Clients join chunks of the same segment, and no others. */
export function withTranscriptSegmentId<Update extends Pick<SessionUpdate, '_meta'>>(
  update: Update,
  segmentId: string,
): Update {
  const { _meta: meta } = update;
  const { tarnTranscript: transcript } = isRecord(meta) ? meta : {};
  return {
    ...update,
    _meta: {
      ...(isRecord(meta) && meta),
      tarnTranscript: { ...(isRecord(transcript) && transcript), segmentId },
    },
  };
}
