import type { ContentBlock } from '../../daemonClient/answers/prompts.ts';
import { t } from '../../i18n/translate.ts';

/** A file that goes with the next prompt. */
export interface Attached {
  name: string;
  file: File;
  /** The file itself, as a part of the message. */
  block: ContentBlock;
  /** For a picture. */
  preview?: string;
}

/** Fails with a sentence for files that the agent can't read. */
export async function attachFile(file: File): Promise<Attached> {
  const { name, type: mimeType, size } = file;
  if (size > MAX_BYTES) throw new Error(t('{{name}} is too large.', { name }));
  if (/^image\/(?:png|jpeg|webp|gif)$/.test(mimeType)) {
    const preview = await readAsDataUrl(file);
    const data = preview.slice(preview.indexOf(',') + 1);
    return { name, file, preview, block: { type: 'image', data, mimeType } };
  }
  const text = await file.text();
  if (text.includes('\0'))
    throw new Error(t('{{name}} is neither a text nor a picture.', { name }));
  const resource = { uri: `file:///${encodeURIComponent(name)}`, mimeType: 'text/plain', text };
  return { name, file, block: { type: 'resource', resource } };
}

function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** A request may have 10 MB, and letters take a third more room than bytes. */
const MAX_BYTES = 6 * 1024 * 1024;
