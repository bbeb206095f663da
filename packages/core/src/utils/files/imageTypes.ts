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

/** The largest file that is drawn in a terminal. */
export const MAX_TERMINAL_IMAGE_BYTES = 10 * 1024 * 1024;

export interface ImageType {
  mimeType: string;
  extension: string;
}

/** By the first bytes: names and servers say what they like. */
export function detectImageType(bytes: Uint8Array): ImageType | undefined {
  const start = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1];
}

const SIGNATURES: ReadonlyArray<readonly [RegExp, ImageType]> = [
  [/^\x89PNG\r\n\x1a\n/, { mimeType: 'image/png', extension: 'png' }],
  [/^\xff\xd8\xff/, { mimeType: 'image/jpeg', extension: 'jpg' }],
  [/^RIFF[\s\S]{4}WEBP/, { mimeType: 'image/webp', extension: 'webp' }],
  [/^GIF8[79]a/, { mimeType: 'image/gif', extension: 'gif' }],
];
