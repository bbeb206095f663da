import { mkdtempSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { getChatFolder } from '@tarn-code/core/files/sessionFiles';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { ensurePrivateFolder } from './temporaryFolders.ts';

/**
 * Keeps a file of a chat until it is known which session answers, and gives its path. It stays for a day: people go
 * on asking about what they have sent.
 */
export function saveAttachment(name: string, data: Uint8Array): string {
  const root = join(Storage.getGlobalTempDir(), 'chat-files');
  ensurePrivateFolder(root);
  removeOldAttachments(root);
  const path = join(mkdtempSync(join(root, 'message-')), toFileName(name));
  writeFileSync(path, data, { mode: 0o600, flag: 'wx' });
  return path;
}

/** Gives the new path, where the agent may read it without asking. */
export function moveToSession(path: string, sessionId: string): string {
  const folder = getChatFolder(sessionId);
  ensurePrivateFolder(folder);
  const message = dirname(path);
  const moved = join(folder, basename(message));
  renameSync(message, moved);
  return join(moved, basename(path));
}

function removeOldAttachments(root: string): void {
  const oldest = Date.now() - KEPT_MS;
  for (const name of readdirSync(root)) {
    const folder = join(root, name);
    const changed = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? oldest;
    if (changed < oldest) rmSync(folder, { recursive: true, force: true });
  }
}

/** A name that means the same on all systems, and nothing to a shell. Its end tells the kind of the file. */
export function toFileName(name: string): string {
  const last = name.split(/[/\\]/).at(-1) ?? '';
  const plain = sanitizeLogText(last, 200)
    .replace(/[^\p{L}\p{N}._-]+/gu, '_')
    .replace(/^[.-]+/, '');
  return plain.slice(-80) || 'file';
}

const KEPT_MS = 24 * 60 * 60_000;
