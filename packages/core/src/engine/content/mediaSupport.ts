import type { InputModalities } from '../../models/modelModalities.ts';

/** Whether a model takes such media. Nothing means that this is not known. */
export function supportsMimeType(
  mimeType: string = DEFAULT_MIME_TYPE,
  modalities?: InputModalities,
): boolean | undefined {
  if (!modalities) return undefined;
  if (mimeType === 'application/pdf') return modalities.pdf;
  const [type] = mimeType.split('/', 1);
  if (type === 'image' || type === 'audio' || type === 'video') return modalities[type];
  return false;
}

const DEFAULT_MIME_TYPE = 'application/octet-stream';
