/** The address below which a service takes WebSockets, from that of its requests. */
export function deriveWebSocketBase(baseUrl: string): string {
  const { protocol, host, pathname } = new URL(baseUrl);
  const path = pathname.replace(/(?<!\/)\/+$/, '').replace(/(?:\/compatible-mode)?\/v1$/, '');
  return `${protocol === 'https:' || protocol === 'wss:' ? 'wss:' : 'ws:'}//${host}${path}`;
}
