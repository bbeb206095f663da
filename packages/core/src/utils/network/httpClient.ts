/**
 * Takes over a hundred milliseconds to load, so no file imports it at start-up. Its classes become
 * the global ones: else the first library that makes a header would load the copy inside of Node.js
 * too.
 */
export async function loadHttpClient(): Promise<HttpClient> {
  if (isClientPrepared) return import('undici');
  isClientPrepared = true;
  const client = await import('undici');
  const { fetch, FormData, Headers, Request, Response } = client;
  Object.assign(globalThis, { fetch, FormData, Headers, Request, Response });
  return client;
}

export type HttpClient = typeof import('undici');

let isClientPrepared = false;
