import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';

export const LIVE_DISCOVERY_RELATIVE_PATH = 'daemon/live.json';

/** Where a running daemon says how it is reached, wherever sessions and logs are kept. */
export function getLiveDiscoveryPath(baseDir = Storage.getGlobalTarnDir()): string {
  return join(baseDir, LIVE_DISCOVERY_RELATIVE_PATH);
}
