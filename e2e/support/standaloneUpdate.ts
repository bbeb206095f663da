/**
 * Updates standalone installations, one after the other: `node standaloneUpdate.mjs <version>
 * <current version> <public key> <folder>...`. Prints for each what went wrong, or null.
 */
import { updateStandaloneInstallation } from '@tarn-code/cli/updates/standalone/standaloneUpdate';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

const [version = '', currentVersion = '', publicKey, ...folders] = process.argv.slice(2);
for (const folder of folders) {
  const fault = await updateStandaloneInstallation(folder, version, {
    currentVersion,
    publicKey,
  }).then(() => null, getErrorMessage);
  console.log(JSON.stringify(fault));
}
process.exit(0);
