/** Whether models accept images of a type. */
export function isSupportedImageMimeType(mimeType: string): boolean {
  return SUPPORTED_TYPES.has(mimeType);
}

const SUPPORTED_TYPES = new Set([
  'image/bmp',
  'image/gif',
  'image/jpeg',
  'image/png',
  'image/webp',
]);
