/*
 * Maps the types of sign-in events to normalizers, which `normalizeDaemonEvent` merges into its
 * lookup table. Each entry names the fields that a payload must have; one that lacks them becomes
 * a diagnostic. Fields under `extras` don't decide that: a failure with an empty `hint` is still
 * told.
 */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { DEVICE_FLOW_PROVIDERS } from '../auth/deviceFlowProviders.ts';
import { shapedEvent } from './shapedEvents.ts';
import { isName, isNumber, isOneOf } from './shapes.ts';

/**
 * A start or an authorization for a provider outside this list counts as malformed, so a new
 * provider must be added to the list first.
 */
const isProvider = isOneOf(...DEVICE_FLOW_PROVIDERS);

/** How a sign-in with a code goes on. */
export const deviceFlowEvents = {
  [WORKSPACE_EVENTS.deviceFlowStarted]: shapedEvent('auth.device_flow.started', {
    deviceFlowId: isName,
    providerId: isProvider,
    expiresAt: isNumber,
  }),
  [WORKSPACE_EVENTS.deviceFlowThrottled]: shapedEvent('auth.device_flow.throttled', {
    deviceFlowId: isName,
    intervalMs: isNumber,
  }),
  [WORKSPACE_EVENTS.deviceFlowAuthorized]: shapedEvent(
    'auth.device_flow.authorized',
    { deviceFlowId: isName, providerId: isProvider },
    { extras: { expiresAt: isNumber, accountAlias: isName } },
  ),
  [WORKSPACE_EVENTS.deviceFlowFailed]: shapedEvent(
    'auth.device_flow.failed',
    { deviceFlowId: isName, errorKind: isName },
    { extras: { hint: isName } },
  ),
  [WORKSPACE_EVENTS.deviceFlowCancelled]: shapedEvent('auth.device_flow.cancelled', {
    deviceFlowId: isName,
  }),
};
