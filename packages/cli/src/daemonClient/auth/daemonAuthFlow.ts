import { DaemonHttpError } from '../daemonClientErrors.ts';
import type { CallOptions, RouteMethods } from '../routes/route.ts';
import { toAbortError, waitFor } from '../stream/abortSignals.ts';
import type { DeviceFlowStart, DeviceFlowState, deviceFlowRoutes } from './deviceFlowRoutes.ts';

type AuthClient = Pick<
  RouteMethods<typeof deviceFlowRoutes>,
  'startDeviceFlow' | 'getDeviceFlow' | 'cancelDeviceFlow'
>;

export interface DeviceFlowWaitOptions {
  /** For all of it. Without it, the code's own end counts. */
  timeoutMs?: number;
  pollOverrideMs?: number;
  /** The provider wants to be asked less often. */
  onThrottled?: (intervalMs: number) => void;
  signal?: AbortSignal;
}

export interface DeviceFlowHandle extends Omit<DeviceFlowStart, 'status' | 'initiatorClientId'> {
  cancel(): Promise<void>;
  /** Gives how it has ended. */
  awaitCompletion(options?: DeviceFlowWaitOptions): Promise<DeviceFlowState>;
}

/** Signs the daemon in to a provider, with a code that the user enters in a browser. */
export class DaemonAuthFlow {
  private readonly client: AuthClient;

  constructor(client: AuthClient) {
    this.client = client;
  }

  async start(options: { providerId: string; clientId?: string }): Promise<DeviceFlowHandle> {
    const { client } = this;
    const { clientId } = options;
    const start = await client.startDeviceFlow(options);
    const { status: _status, initiatorClientId: _initiator, ...shown } = start;
    return {
      ...shown,
      cancel: () => client.cancelDeviceFlow(start.deviceFlowId, { clientId }),
      awaitCompletion: (wait = {}) => {
        // 0 says that there is no end, not that it has passed.
        const { expiresAt, ...rest } = start;
        return pollUntilTerminal(client, expiresAt ? start : rest, clientId, wait);
      },
    };
  }

  status(deviceFlowId: string, options?: CallOptions): Promise<DeviceFlowState> {
    return this.client.getDeviceFlow(deviceFlowId, options);
  }

  cancel(deviceFlowId: string, options?: CallOptions): Promise<void> {
    return this.client.cancelDeviceFlow(deviceFlowId, options);
  }
}

/** Asks until the flow is over, as often as the provider wants it. */
export async function pollUntilTerminal(
  client: Pick<AuthClient, 'getDeviceFlow'>,
  start: DeviceFlowStart,
  clientId: string | undefined,
  { timeoutMs, pollOverrideMs, onThrottled, signal }: DeviceFlowWaitOptions = {},
): Promise<DeviceFlowState> {
  const hasTimeout = isDuration(timeoutMs) || timeoutMs === 0;
  const ceiling = hasTimeout
    ? Date.now() + timeoutMs
    : (start.expiresAt ?? Number.POSITIVE_INFINITY) + DEVICE_FLOW_EXPIRY_GRACE_MS;
  const wanted = isDuration(pollOverrideMs) ? pollOverrideMs : start.intervalMs;
  let interval = Math.max(1_000, wanted ?? 5_000);
  for (;;) {
    if (signal?.aborted) throw toAbortError(signal);
    const isLast = Date.now() >= ceiling;
    const state = await getDeviceFlowOrSynthetic404(client, start, clientId, signal);
    if (isLast) return state;
    if (state.intervalMs && state.intervalMs !== interval) {
      interval = state.intervalMs;
      onThrottled?.(interval);
    }
    if (state.status !== 'pending') return state;
    await waitFor(interval, signal);
  }
}

async function getDeviceFlowOrSynthetic404(
  client: Pick<AuthClient, 'getDeviceFlow'>,
  { deviceFlowId, providerId }: DeviceFlowStart,
  clientId: string | undefined,
  signal: AbortSignal | undefined,
): Promise<DeviceFlowState> {
  try {
    return await client.getDeviceFlow(deviceFlowId, { clientId, signal });
  } catch (error) {
    if (!(error instanceof DaemonHttpError) || error.status !== 404) throw error;
    return {
      deviceFlowId,
      providerId,
      status: 'error',
      errorKind: 'not_found_or_evicted',
      hint: 'device-flow not found on daemon (evicted past terminal grace, daemon restart, or unknown deviceFlowId)',
      createdAt: Date.now(),
    };
  }
}

function isDuration(value: number | undefined): value is number {
  return value !== undefined && Number.isFinite(value) && value > 0;
}

const DEVICE_FLOW_EXPIRY_GRACE_MS = 30_000;
