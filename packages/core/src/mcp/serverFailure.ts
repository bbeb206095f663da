import type { Transport } from '@modelcontextprotocol/client';
import { normalizeError } from '../utils/errors/errors.ts';
import { StdioServerTransport } from './stdioTransport.ts';

/** The library only knows that the connection ended; the server itself has mostly said why. */
export function explainServerFailure(error: unknown, transport: Transport | undefined): Error {
  const output = transport instanceof StdioServerTransport ? transport.getErrorOutput() : '';
  const failure = normalizeError(error);
  if (!output || failure.message.includes(output)) return failure;
  return new Error(`${failure.message}\n${output}`);
}
