/**
 * Updates a standalone installation: `node standaloneUpdate.mjs <folder> <version> <current version>
 * <public key>`. Prints what went wrong, or null.
 */
import { updateStandaloneInstallation } from '@tarn-code/cli/updates/standalone/standaloneUpdate';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

const [folder = '', version = '', currentVersion = '', publicKey] = process.argv.slice(2);
const fault = await updateStandaloneInstallation(folder, version, {
  currentVersion,
  publicKey,
}).then(() => null, getErrorMessage);
console.log(JSON.stringify(fault));
process.exit(0);
