import path from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';

/** Where pasted pictures lie until nobody needs them any more. */
export function getClipboardFolder(): string {
  return path.join(Storage.getGlobalTempDir(), 'clipboard');
}
