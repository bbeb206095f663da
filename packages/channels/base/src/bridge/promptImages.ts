import type { ChannelImage } from '../inbound/envelope.ts';

/** Platforms say "image/JPG; name=a.jpg", which no provider takes. */
export function normalizePromptImages(images: readonly ChannelImage[]): ChannelImage[] {
  return images.flatMap(({ data, mimeType }) => {
    const type = mimeType.split(';')[0]?.trim().toLowerCase() ?? '';
    return data && type ? [{ data, mimeType: type === 'image/jpg' ? 'image/jpeg' : type }] : [];
  });
}
