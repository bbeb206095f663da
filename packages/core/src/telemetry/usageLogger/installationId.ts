import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { getHomeDir, TARN_DIR } from '../../config/storage/homeFolder.ts';
import { Storage } from '../../config/storage/storage.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteFileSync } from '../../utils/files/atomicWrite.ts';
import { readTextIfPresent } from '../../utils/files/readTextIfPresent.ts';

/** Tells installations apart. A random number: nothing in it comes from the machine or its user. */
export function generateUserId(): string {
  const path = join(Storage.getGlobalTarnDir(), 'installation_id');
  const id = randomUUID();
  try {
    const known = readTextIfPresent(path)?.trim();
    if (known && /^[\da-f-]{36}$/i.test(known)) return known;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(path, id, { mode: 0o600, forceMode: true });
  } catch (error) {
    logger.warn('Could not keep the installation id:', error);
  }
  return id;
}

/** Where the program was installed from, as its installer noted; empty when it noted nothing. */
export function readSourceInfo(): string {
  const paths = [Storage.getGlobalTarnDir(), join(getHomeDir(), TARN_DIR)].map(folder =>
    resolve(folder, 'source.json'),
  );
  try {
    for (const path of new Set(paths)) {
      const text = readTextIfPresent(path);
      const source: unknown = text === undefined ? undefined : JSON.parse(text)?.source;
      if (typeof source === 'string' && source && source !== 'unknown') return source;
    }
  } catch (error) {
    logger.debug('Could not read the install source:', error);
  }
  return '';
}

const logger = createDebugLogger('TARN_LOGGER');
