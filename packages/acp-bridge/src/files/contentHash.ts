import { createHash } from 'node:crypto';

/** Names a state of a file by its bytes: "sha256:" and 64 digits. */
export function hashContent(bytes: string | Uint8Array): string {
  const hash = createContentHash();
  hash.update(bytes);
  return hash.finish();
}

/** For files that are read piece by piece. */
export function createContentHash() {
  const hash = createHash('sha256');
  return {
    update: (bytes: string | Uint8Array) => void hash.update(bytes),
    finish: () => `sha256:${hash.digest('hex')}`,
  };
}

export function isContentHash(text: unknown): text is string {
  return typeof text === 'string' && /^sha256:[\da-f]{64}$/.test(text);
}

/** Of a text that the daemon writes in one piece. */
export const MAX_WRITE_BYTES = 8 * 1024 * 1024;
