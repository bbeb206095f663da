import { isRecord } from '../utils/json/isRecord.ts';

/** A file or page that a hook hands over to be shown beside a tool's own. */
export interface ToolArtifactLike {
  title: string;
  kind?: string;
  storage?: string;
  description?: string;
  workspacePath?: string;
  managedId?: string;
  url?: string;
  mimeType?: string;
  sizeBytes?: number;
  metadata?: Record<string, string | number | boolean | null>;
}

export function isToolArtifactLike(value: unknown): value is ToolArtifactLike {
  if (!isRecord(value) || typeof value['title'] !== 'string') return false;
  const { sizeBytes, metadata } = value;
  return (
    TEXT_FIELDS.every(name => value[name] === undefined || typeof value[name] === 'string') &&
    (sizeBytes === undefined || (Number.isSafeInteger(sizeBytes) && Number(sizeBytes) >= 0)) &&
    (metadata === undefined || isToolArtifactMetadataLike(metadata))
  );
}

const TEXT_FIELDS = [
  'kind',
  'storage',
  'description',
  'workspacePath',
  'managedId',
  'url',
  'mimeType',
] as const;

export function isToolArtifactMetadataLike(value: unknown): boolean {
  return isRecord(value) && Object.values(value).every(isPlainValue);
}

function isPlainValue(value: unknown): boolean {
  return value === null || ['string', 'boolean'].includes(typeof value) || Number.isFinite(value);
}
