/** Kinds of files that are no text, told by their first bytes or, for recordings, by their names. */

export function detectImageType(sample: Uint8Array): string | undefined {
  const start = Buffer.from(sample.subarray(0, 16)).toString('latin1');
  return IMAGE_STARTS.find(([pattern]) => pattern.test(start))?.[1];
}

/** Some programs write a few bytes in front of a PDF; but other files may speak of PDFs. */
export function isPdf(sample: Uint8Array, extension: string): boolean {
  const start = Buffer.from(sample.subarray(0, 1024)).indexOf('%PDF-');
  return start === 0 || (start > 0 && extension === '.pdf');
}

export function findRecordingType(extension: string): string | undefined {
  return RECORDING_TYPES[extension.toLowerCase()];
}

const IMAGE_STARTS: ReadonlyArray<readonly [RegExp, string]> = [
  [/^\x89PNG/, 'image/png'],
  [/^\xff\xd8\xff/, 'image/jpeg'],
  [/^GIF8/, 'image/gif'],
  [/^RIFF.{4}WEBP/s, 'image/webp'],
  [/^BM/, 'image/bmp'],
  [/^(II\*\0|MM\0\*)/, 'image/tiff'],
  [/^.{4}ftypavi[fs]/s, 'image/avif'],
  [/^.{4}ftyp(hei[cx]|mif1)/s, 'image/heic'],
];

const RECORDING_TYPES: Readonly<Record<string, string>> = {
  '.aac': 'audio/aac',
  '.flac': 'audio/flac',
  '.m4a': 'audio/mp4',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.opus': 'audio/ogg',
  '.wav': 'audio/wav',
  '.3gp': 'video/3gpp',
  '.avi': 'video/x-msvideo',
  '.flv': 'video/x-flv',
  '.mkv': 'video/x-matroska',
  '.mov': 'video/quicktime',
  '.mp4': 'video/mp4',
  '.mpeg': 'video/mpeg',
  '.mpg': 'video/mpeg',
  '.webm': 'video/webm',
  '.wmv': 'video/x-ms-wmv',
};
