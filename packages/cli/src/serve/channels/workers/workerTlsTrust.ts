/*
 * Tests whether a process started with the given certificates can open a TLS connection to the
 * daemon. The probe script runs in a child Node.js process and writes one JSON answer, which
 * becomes nothing on success or else a code and a message.
 */
import { execFile } from 'node:child_process';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

export interface TlsTrustProbe {
  daemonUrl: string;
  /** What the worker will be told to trust. */
  caCertPath: string;
  timeoutMs?: number;
}

export interface TlsTrustFailure {
  code: string;
  message: string;
}

/** Connects as a worker will, in a process of its own: Node.js reads its certificates once. Never fails. */
export function verifyWorkerTlsTrust({
  daemonUrl,
  caCertPath,
  timeoutMs = 5_000,
}: TlsTrustProbe): Promise<TlsTrustFailure | undefined> {
  const { hostname, port } = new URL(daemonUrl);
  // The URL keeps the brackets of an IPv6 host, but a socket wants "::1" and not "[::1]".
  const args = ['-e', PROBE, hostname.replace(/^\[(.*)\]$/, '$1'), port, `${timeoutMs}`];
  const env = { ...process.env, NODE_EXTRA_CA_CERTS: caCertPath };
  return new Promise(resolve => {
    // The child gets one second more than the probe's own timer, so that its "ETIMEDOUT" answer
    // normally comes before it is killed.
    execFile(process.execPath, args, { env, timeout: timeoutMs + 1_000 }, (error, stdout) => {
      const answer = parseJson(stdout);
      if (readMember(answer, 'ok') === true) return resolve(undefined);
      const failure = answer ?? error;
      resolve({
        code: readText(failure, 'code') ?? 'WORKER_TLS_VERIFY_FAILED',
        message:
          readText(answer, 'message') ??
          (error ? getErrorMessage(error) : 'TLS verification probe failed.'),
      });
    });
  });
}

/**
 * Exits only once the answer is written, or it could be lost. An IP address is not sent as server
 * name, since TLS allows only host names there.
 */
const PROBE = `
const [host, port, timeout] = process.argv.slice(1);
const tell = answer => { process.stdout.write(JSON.stringify(answer), () => process.exit()); };
const fail = ({ code, message }) => tell({ ok: false, code, message });
const servername = require('net').isIP(host) ? undefined : host;
const socket = require('tls').connect({ host, port: Number(port), servername }, () => tell({ ok: true }));
socket.on('error', fail);
setTimeout(() => fail({ code: 'ETIMEDOUT', message: 'The daemon did not answer.' }), Number(timeout));
`;
