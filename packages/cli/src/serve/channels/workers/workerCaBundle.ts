/** A worker has to trust the certificate of its daemon, and what the operator trusts beside it. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** Node.js reads only one file, so two become one. */
export function resolveWorkerCaCertPath(
  daemonCertPath: string,
  operatorCaPath: string | undefined,
): string {
  if (!operatorCaPath) return daemonCertPath;
  try {
    const certificates = [operatorCaPath, daemonCertPath].map(path => readFileSync(path, 'utf8'));
    return writeMergedWorkerCaBundle(certificates.join('\n'));
  } catch (error) {
    process.emitWarning(
      `tarn: failed to merge NODE_EXTRA_CA_CERTS "${operatorCaPath}" with the daemon cert "${daemonCertPath}": ${getErrorMessage(error)}; channel workers will trust only the daemon cert`,
    );
    return daemonCertPath;
  }
}

function writeMergedWorkerCaBundle(contents: string): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-worker-ca-'));
  registerSyncCleanup(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'ca-bundle.pem');
  writeFileSync(path, contents, { mode: 0o600 });
  return path;
}
