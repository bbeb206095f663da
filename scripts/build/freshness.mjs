import { createHash, randomUUID } from 'node:crypto';
import { readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const projectRoot = fileURLToPath(new URL('../..', import.meta.url));

/**
 * Tells whether something built is still good. A record names every file that went into it, with
 * size and time of change. Any difference counts, not only a newer file, so switching branches
 * can't leave an old build in place.
 *
 * @param {string} recordFile
 * @param {string} settings whatever else decides the result
 */
export function isFresh(recordFile, settings) {
  try {
    const record = JSON.parse(readFileSync(recordFile, 'utf8'));
    return record.settings === settings && record.state === stateOf(record.files);
  } catch {
    return false;
  }
}

/**
 * @param {string} recordFile
 * @param {string} settings
 * @param {string[]} files relative to the project folder
 * @param {number} startedAt when the build began, in milliseconds. A file saved since then may have
 *   been read before or after: nothing is recorded, and the next call builds again. One from the
 *   future was saved under another clock, and would have it built for ever.
 */
export function recordFreshness(recordFile, settings, files, startedAt) {
  const now = Date.now();
  const changesAt = files.map(file => statSync(join(projectRoot, file)).mtimeMs);
  if (changesAt.some(time => time >= startedAt && time <= now)) return;
  replaceFile(recordFile, JSON.stringify({ settings, state: stateOf(files), files }));
}

/**
 * Whoever reads or runs the old file at this moment keeps it whole.
 *
 * @param {string} path
 * @param {string | Uint8Array} content
 */
export function replaceFile(path, content, mode = 0o644) {
  const temporary = `${path}.${randomUUID()}.tmp`;
  writeFileSync(temporary, content, { mode });
  renameSync(temporary, path);
}

/** @param {string[]} files */
function stateOf(files) {
  const hash = createHash('sha256');
  for (const file of files) {
    const { mtimeMs, size } = statSync(join(projectRoot, file));
    hash.update(`${file}\0${mtimeMs}\0${size}\n`);
  }
  return hash.digest('hex');
}
