import type { ChannelImage } from '../inbound/envelope.ts';

/** Platforms say "image/JPG; name=a.jpg", which no provider takes. */
export function normalizePromptImages(images: readonly ChannelImage[]): ChannelImage[] {
  return images.flatMap(({ data, mimeType }) => {
    const type = mimeType.split(';')[0]?.trim().toLowerCase() ?? '';
    return data && type ? [{ data, mimeType: type === 'image/jpg' ? 'image/jpeg' : type }] : [];
  });
}

/** "image.png", "image-2.png". Nothing for what no model reads. */
export function channelImageName(mimeType: string, index: number): string | undefined {
  const [kind, extension = ''] = mimeType.split('/');
  if (kind !== 'image' || !IMAGE_EXTENSIONS.has(extension)) return undefined;
  return index === 0 ? `image.${extension}` : `image-${index + 1}.${extension}`;
}

/** One that is too large is refused by its length, before it takes memory a second time. */
export function decodeChannelImage(
  base64: string,
):
  | { bytes: Uint8Array<ArrayBuffer>; problem?: undefined }
  | { bytes?: undefined; problem: string } {
  const padding = base64.length % 4 === 0 ? (/={1,2}$/.exec(base64)?.[0].length ?? 0) : 0;
  const size = Math.floor((base64.length * 3) / 4) - padding;
  if (size > MAX_IMAGE_BYTES) return { problem: 'larger than 10 MiB' };
  const bytes = Buffer.from(base64, 'base64');
  return bytes.length > 0 ? { bytes } : { problem: 'empty once base64-decoded' };
}

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const IMAGE_EXTENSIONS: ReadonlySet<string> = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp']);
