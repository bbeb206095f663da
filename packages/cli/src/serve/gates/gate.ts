import type { IncomingMessage } from 'node:http';
import type { RequestHandler, Response } from 'express';

/** What a gate answers to a request that it doesn't let through. */
export interface Refusal {
  status: number;
  body: { error: string; code?: string };
}

/**
 * Judges a request by its headers and its listener alone. An upgrade to a WebSocket passes no middleware,
 * so it is judged by the same functions.
 */
export type Gate = (request: IncomingMessage) => Refusal | undefined;

export function toMiddleware(gate: Gate): RequestHandler {
  return (request, response, next) => {
    const refusal = gate(request);
    if (refusal) refuse(response, refusal);
    else next();
  };
}

export function refuse(response: Response, { status, body }: Refusal): void {
  refused.add(response);
  response.status(status).json(body);
}

/** The caller has not got past a gate. */
export function isRefused(response: Response): boolean {
  return refused.has(response);
}

const refused = new WeakSet<Response>();
