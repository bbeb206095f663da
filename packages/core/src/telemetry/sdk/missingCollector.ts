import { connect } from 'node:net';

/**
 * Settles with the reason once it is known that none of these addresses has a server, and else never.
 * The exporters repeat a refused request for seconds, which is right in a session and too long at its end.
 */
export async function noticeMissingCollector(urls: readonly string[]): Promise<Error> {
  const [first] = await Promise.all(urls.map(waitForRefusal));
  return first ?? new Promise<never>(() => {});
}

function waitForRefusal(address: string): Promise<Error> {
  const { hostname, port, protocol } = new URL(address);
  const host = hostname.replace(/^\[|\]$/g, '');
  return new Promise(resolve => {
    const socket = connect({ host, port: Number(port) || (protocol === 'https:' ? 443 : 80) });
    socket.unref();
    socket.once('connect', () => socket.destroy());
    socket.once('error', resolve);
  });
}
