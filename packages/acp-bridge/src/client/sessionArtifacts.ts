import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';

/** Clients learn of artifacts from the session's store, not from the update that has brought them. */
export function sanitizeSessionUpdateArtifacts(update: unknown): unknown {
  const meta = readMember(update, '_meta');
  if (!isRecord(update) || !isRecord(meta) || !Array.isArray(meta['artifacts'])) return update;
  const { artifacts: _artifacts, ..._meta } = meta;
  return { ...update, _meta };
}
