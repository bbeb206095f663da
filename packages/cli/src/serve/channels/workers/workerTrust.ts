/*
 * Chooses the certificate file for the workers and proves with a real connection that it works
 * before any of them is started.
 */
import { readFileSync } from 'node:fs';
import { ChannelWorkerControlError } from '../channelErrors.ts';
import { describeChainDefect, parseCertChain } from './certificates.ts';
import { resolveWorkerCaCertPath } from './workerCaBundle.ts';
import { verifyWorkerTlsTrust } from './workerTlsTrust.ts';

/** Gives the certificates for the workers of a daemon with TLS, or says why they could not reach it. */
export async function prepareWorkerTrust(
  daemonUrl: string,
  daemonCertPath: string,
  operatorCaPath: string | undefined,
): Promise<string> {
  const caCertPath = resolveWorkerCaCertPath(daemonCertPath, operatorCaPath);
  const failure = await verifyWorkerTlsTrust({ daemonUrl, caCertPath });
  if (!failure) return caCertPath;
  // The chain is examined only after the connection has failed, so an oddity that does no harm
  // blocks nothing. A defect found there explains more than the bare TLS error and replaces it.
  const defect = describeChainDefect(parseCertChain(readFileSync(daemonCertPath)));
  const reason = defect ?? `${failure.message} (${failure.code})`;
  throw new ChannelWorkerControlError(
    'channel_worker_start_failed',
    `Channels cannot start: their processes would not trust the certificate ${daemonCertPath}: ${reason}. When an authority of your own has signed it, name that one in NODE_EXTRA_CA_CERTS.`,
  );
}
