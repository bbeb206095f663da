import { type DaemonRecord, json, jsonWithStatus, nothing } from '../answers/readAnswer.ts';
import { type CallOptions, route } from '../routes/route.ts';
import { DEFAULT_PROVIDER_MUTATION_TIMEOUT_MS } from '../transport/timeouts.ts';

/** A sign-in that the user finishes in a browser, with a code. */
export interface DeviceFlowStart {
  deviceFlowId: string;
  providerId: string;
  /** "pending" until it is over. */
  status: string;
  /** 0 when the provider names no end. */
  expiresAt?: number;
  intervalMs?: number;
  /** It was under way already. */
  attached?: boolean;
  /** What the user enters, and where: only for the client that has begun the flow. */
  userCode?: string;
  verificationUri?: string;
  verificationUriComplete?: string;
  initiatorClientId?: string;
}

export interface DeviceFlowState {
  deviceFlowId: string;
  providerId: string;
  status: string;
  createdAt: number;
  errorKind?: string;
  hint?: string;
  expiresAt?: number;
  intervalMs?: number;
  lastPolledAt?: number;
  [field: string]: unknown;
}

export const deviceFlowRoutes = {
  startDeviceFlow: route(
    'POST /workspace/auth/device-flow',
    ({ providerId, clientId }: CallOptions & { providerId: string }) => ({
      body: { providerId },
      clientId,
    }),
    jsonWithStatus<DeviceFlowStart>(200, 201),
  ),
  getDeviceFlow: route(
    'GET /workspace/auth/device-flow/:id',
    (deviceFlowId: string, { clientId, signal }: CallOptions = {}) => ({
      params: [deviceFlowId],
      clientId,
      signal,
    }),
    json<DeviceFlowState>,
  ),
  /** One that is over or unknown is no error. */
  cancelDeviceFlow: route(
    'DELETE /workspace/auth/device-flow/:id',
    (deviceFlowId: string, { clientId }: CallOptions = {}) => ({
      params: [deviceFlowId],
      clientId,
    }),
    nothing(204, 404),
  ),
  getAuthStatus: route('GET /workspace/auth/status', ({ clientId }: CallOptions = {}) => ({
    clientId,
  })),
  getAuthProviders: route('GET /workspace/auth/providers'),
  installAuthProvider: route(
    'POST /workspace/auth/provider',
    (request: object) => ({
      body: request,
      usualTimeoutMs: DEFAULT_PROVIDER_MUTATION_TIMEOUT_MS,
    }),
    json<DaemonRecord>,
  ),
};
