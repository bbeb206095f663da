import { isIP } from 'node:net';
import { networkInterfaces } from 'node:os';
import { isThisMachine } from '@tarn-code/core/utils/network/addressRanges';

/** A worker has the token of the daemon, which must not leave this machine. */
export function validateDaemonWorkerUrl(text: string): void {
  if (!URL.canParse(text)) throw new Error('TARN_DAEMON_URL must be a valid URL.');
  const url = new URL(text);
  const isHttp = url.protocol === 'http:' || url.protocol === 'https:';
  if (isHttp && isOwnAddress(url.hostname)) return;
  throw new Error(
    "TARN_DAEMON_URL must use an http(s) loopback URL or a literal address of one of this machine's interfaces.",
  );
}

/** Whether only this machine has the address. A name that some server resolves is none. */
export function isOwnAddress(host: string): boolean {
  const address = canonicalIpLiteral(host);
  if (address === undefined) return host.toLowerCase() === 'localhost';
  return isThisMachine(address) || listOwnAddresses().includes(address);
}

/** `0x7f.1` and `127.0.0.1` are one address, in one spelling. Nothing for a name. */
export function canonicalIpLiteral(host: string): string | undefined {
  const plain = host.replace(/^\[(.*)\]$/, '$1');
  const url = `http://${plain.includes(':') ? `[${plain}]` : plain}`;
  const address = URL.canParse(url) ? new URL(url).hostname.replace(/^\[(.*)\]$/, '$1') : '';
  return isIP(address) === 0 ? undefined : address;
}

export function listOwnAddresses(): string[] {
  return Object.values(networkInterfaces()).flatMap(
    entries => entries?.flatMap(({ address }) => canonicalIpLiteral(address) ?? []) ?? [],
  );
}
