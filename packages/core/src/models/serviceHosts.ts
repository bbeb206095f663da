/*
 * Holds the built-in service and sign-in addresses and resolves them against environment
 * variables. Lookups read the environment they are given at call time, so a changed variable takes
 * effect on the next call. The check for the maker's cloud compares against the resolved
 * addresses, so it follows a replaced host too.
 */
import { AuthType, type Environment } from './authType.ts';

/**
 * Addresses of the maker's own services. Each can be replaced by its variable; none of those
 * variables may come from a project's files, since the user's credentials go to these hosts.
 */
export const SERVICE_HOSTS = {
  lumeri: { variable: 'TARN_LUMERI_BASE_URL', url: 'https://api.lumeri.example/v1' },
  // The same cloud for subscribers.
  velloc: { variable: 'TARN_VELLOC_BASE_URL', url: 'https://velloc.lumeri.example/v1' },
  quorrel: { variable: 'TARN_QUORREL_BASE_URL', url: 'https://quorrel.lumeri.example/v1' },
  hubbley: { variable: 'TARN_HUBBLEY_BASE_URL', url: 'https://api.hubbley.example/v1' },
  vururi: { variable: 'TARN_VURURI_BASE_URL', url: 'https://api.vururi.example' },
  vertex: { variable: 'TARN_VERTEX_BASE_URL', url: 'https://vertex.vururi.example' },
} as const;
export type ServiceName = keyof typeof SERVICE_HOSTS;

/** Where the user signs in, and as which program. */
export const OAUTH_SERVICE = {
  deviceUrl: {
    variable: 'TARN_OAUTH_DEVICE_URL',
    value: 'https://account.lumeri.example/oauth2/device/code',
  },
  tokenUrl: {
    variable: 'TARN_OAUTH_TOKEN_URL',
    value: 'https://account.lumeri.example/oauth2/token',
  },
  clientId: { variable: 'TARN_OAUTH_CLIENT_ID', value: 'tarn-code' },
  scope: 'openid profile email model.completion',
} as const;

/**
 * An unset or empty variable falls back to the built-in value. The scope has no variable and stays
 * fixed.
 */
export function getOAuthService(env: Environment = process.env) {
  const { deviceUrl, tokenUrl, clientId, scope } = OAUTH_SERVICE;
  return {
    deviceUrl: env[deviceUrl.variable] || deviceUrl.value,
    tokenUrl: env[tokenUrl.variable] || tokenUrl.value,
    clientId: env[clientId.variable] || clientId.value,
    scope,
  };
}

/**
 * A host added to SERVICE_HOSTS joins this list by itself, whereas a new sign-in variable has to
 * be added by hand.
 */
export const SERVICE_HOST_VARIABLES: readonly string[] = [
  ...Object.values(SERVICE_HOSTS).map(host => host.variable),
  OAUTH_SERVICE.deviceUrl.variable,
  OAUTH_SERVICE.tokenUrl.variable,
  OAUTH_SERVICE.clientId.variable,
];

export function getServiceUrl(service: ServiceName, env: Environment = process.env): string {
  const host = SERVICE_HOSTS[service];
  return env[host.variable] || host.url;
}

/** Whether a base URL leads to the maker's model-serving cloud. */
export function isLumeriBaseUrl(
  baseUrl: string | undefined,
  env: Environment = process.env,
): boolean {
  const host = hostOf(baseUrl);
  // Needed before the comparison: if a variable held an unparsable address, its host would be
  // undefined too and would equal a missing base URL.
  if (host === undefined) return false;
  const services: ServiceName[] = ['lumeri', 'velloc', 'quorrel'];
  // Only host and port count, not scheme or path. An https address with port 443 written out
  // matches one without it, as URL drops the default port.
  return services.some(service => host === hostOf(getServiceUrl(service, env)));
}

function hostOf(url: string | undefined): string | undefined {
  return url !== undefined && URL.canParse(url) ? new URL(url).host : undefined;
}

export function getDefaultServiceUrl(authType: AuthType, env: Environment = process.env): string {
  // There is no default branch, so a new AuthType member needs its own case or the function would
  // return undefined at run time.
  switch (authType) {
    case AuthType.OPENAI:
      return 'https://api.openai.com/v1';
    case AuthType.ANTHROPIC:
      return 'https://api.anthropic.com';
    case AuthType.TARN_OAUTH:
      return getServiceUrl('lumeri', env);
    case AuthType.VURURI:
      return getServiceUrl('vururi', env);
    case AuthType.VERTEX_AI:
      return getServiceUrl('vertex', env);
  }
}
