/** Stores, lists and clears in the keychain of its environment. */
import { join } from 'node:path';
import { HybridTokenStorage } from '@tarn-code/core/secrets/hybridTokenStorage';

const storage = new HybridTokenStorage('tarn-test', { path: join(process.cwd(), 'unused.json') });
await storage.setCredentials({
  serverName: 'my hub',
  token: { accessToken: 'a', tokenType: 'Bearer' },
});
// Both names contain a space, so they must come back from the keychain unchanged in the lists
// below.
await storage.setSecret('a key', 'value');
/**
 * Read before `clearAll`, which takes away what is listed here.
 */
const report = {
  type: await storage.getStorageType(),
  servers: await storage.listServers(),
  secrets: await storage.listSecrets(),
  secret: await storage.getSecret('a key'),
};
await storage.clearAll();
/**
 * Zero if clearing has removed both the credentials and the secret.
 */
const left = (await storage.listEntries()).length;
process.stdout.write(JSON.stringify({ ...report, left }));
