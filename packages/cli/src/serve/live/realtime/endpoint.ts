/** Where the voice model is reached: over encrypted lines, at the maker's own hosts. */
import {
  getServiceUrl,
  SERVICE_HOSTS,
  type ServiceName,
} from '@tarn-code/core/models/serviceHosts';
import { deriveWebSocketBase } from '../../../voice/streams/webSocketBase.ts';

export class LiveProviderConfigError extends Error {
  override readonly name = 'LiveProviderConfigError';
}

export function getDefaultLiveEndpoint(): string {
  return deriveWebSocketBase(getServiceUrl('lumeri'));
}

export function isLumeriHost(hostname: string): boolean {
  const host = hostname.toLowerCase();
  return REALTIME_SERVICES.map(service => new URL(getServiceUrl(service)).hostname).some(
    known => host === known || host.endsWith(`.${known}`),
  );
}

/** The user has set the address of the service with a variable, which may lead to this machine. */
export function isHostOfUser(endpoint: string): boolean {
  const { hostname } = new URL(endpoint);
  return REALTIME_SERVICES.some(service => {
    const given = process.env[SERVICE_HOSTS[service].variable];
    return given !== undefined && URL.canParse(given) && new URL(given).hostname === hostname;
  });
}

const REALTIME_SERVICES: readonly ServiceName[] = ['lumeri', 'velloc', 'quorrel'];

/** The key goes with the connection, so an endpoint that is typed in must lead nowhere else. */
export function validateRealtimeEndpoint(value: string): string {
  if (!URL.canParse(value)) {
    throw new LiveProviderConfigError('experimental.liveVoice.endpoint is invalid.');
  }
  const url = new URL(value);
  if (url.protocol !== 'wss:' || hasCredentials(url) || !isLumeriHost(url.hostname)) {
    throw new LiveProviderConfigError(
      'experimental.liveVoice.endpoint must be a supported secure Lumeri WebSocket endpoint.',
    );
  }
  url.hash = '';
  return url.href.replace(/\/$/, '');
}

export function deriveTarnOmniRealtimeUrl(endpoint: string, model: string): string {
  const given = URL.canParse(endpoint) ? new URL(endpoint) : undefined;
  if (!given || !/^(?:https?|wss?):$/.test(given.protocol)) {
    throw new Error('Realtime endpoint must use HTTP or WebSocket.');
  }
  if (hasCredentials(given)) throw new Error('Realtime endpoint must not contain credentials.');
  const isHttp = given.protocol.startsWith('http');
  const url = new URL(isHttp ? deriveWebSocketBase(endpoint) : endpoint);
  const path = url.pathname.replace(/(?<!\/)\/+$/, '');
  if (isHttp || !path.endsWith(REALTIME_PATH)) {
    url.pathname = path.endsWith(REALTIME_PATH) ? path : path + REALTIME_PATH;
  }
  url.search = given.search;
  url.searchParams.set('model', model);
  return url.href;
}

function hasCredentials({ username, password, searchParams }: URL): boolean {
  const isSecret = (name: string) => /authorization|token|api.?key/i.test(name);
  return username !== '' || password !== '' || [...searchParams.keys()].some(isSecret);
}

const REALTIME_PATH = '/api-ws/v1/realtime';
