/*
 * Makes the server but does not open its port: HTTPS when both certificate and key are named,
 * plain HTTP otherwise.
 */
import { readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type DaemonOptions, ServeOptionError } from './serveOptions.ts';

export async function createListener({
  tlsCert,
  tlsKey,
}: Pick<DaemonOptions, 'tlsCert' | 'tlsKey'>): Promise<Server> {
  if (tlsCert === undefined || tlsKey === undefined) return createServer();
  const { createServer: createTlsServer } = await import('node:https');
  try {
    // Both files are read inside the try, so a missing file and unusable contents alike become a
    // `ServeOptionError`.
    return createTlsServer({ cert: readFileSync(tlsCert), key: readFileSync(tlsKey) });
  } catch (error) {
    throw new ServeOptionError(`The certificate can't be used: ${getErrorMessage(error)}`);
  }
}
