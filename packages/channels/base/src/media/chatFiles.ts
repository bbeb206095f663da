import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { moveToSession, saveAttachment } from './attachmentFolders.ts';
import { type DownloadedMedia, detectImageMime } from './mediaDownload.ts';

/** Puts what came with a message where the agent finds it: one picture into the prompt, all else on the disk. */
export function attachFiles(envelope: ChannelEnvelope, files: readonly DownloadedMedia[]): void {
  for (const { data, fileName } of files) {
    const mimeType = detectImageMime(data);
    const isPicture = mimeType.startsWith('image/');
    if (isPicture && data.length <= MAX_PROMPT_IMAGE_BYTES && !envelope.images?.length) {
      envelope.images = [{ data: data.toString('base64'), mimeType }];
      continue;
    }
    const name = fileName ?? (isPicture ? mimeType.replace('/', '.') : 'file');
    const path = saveAttachment(name, data);
    envelope.filePaths = [...(envelope.filePaths ?? []), path];
    const line = `[file from the chat: ${path}]`;
    envelope.text = envelope.text ? `${envelope.text}\n${line}` : line;
  }
}

/** From now on the session may read the files of the message, and no other chat can. */
export function giveFilesToSession(envelope: ChannelEnvelope, sessionId: string): void {
  for (const path of envelope.filePaths ?? []) {
    envelope.text = envelope.text.replace(path, () => moveToSession(path, sessionId));
  }
  delete envelope.filePaths;
}

const MAX_PROMPT_IMAGE_BYTES = 10 * 1024 * 1024;
