/*
 * Handles the client's choice of how to sign in. An OAuth sign-in runs as a device flow: the
 * client is sent the address to open, and the call waits until the flow ends. Other known methods
 * are merely selected.
 */
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { AuthType, isAuthType } from '@tarn-code/core/models/authType';
import { deviceFlows, selectAuthType } from '../auth/tarnOAuthFlow.ts';
import { RequestError } from '../http/requestParsing.ts';
import type { AcpCall } from './acpCall.ts';
import { notificationFrame } from './jsonRpcFrames.ts';

export async function authenticate(call: AcpCall): Promise<object> {
  const { methodId } = call.params;
  if (typeof methodId !== 'string' || !isAuthType(methodId)) {
    throw new RequestError(`Unknown authentication method: ${String(methodId)}`);
  }
  if (methodId === AuthType.TARN_OAUTH) await signIn(call);
  else selectAuthType(call.daemon, methodId);
  return {};
}

/** Joins a sign-in that a page has begun, and shows the same code. */
async function signIn({ daemon, connection, signal }: AcpCall): Promise<void> {
  const flows = deviceFlows(daemon);
  const { view, attached } = await flows.start('tarn-oauth');
  const { deviceFlowId, verificationUriComplete: authUri } = view;
  try {
    // Sent before the wait, since the user needs the address to finish the flow.
    void connection.lane.send(notificationFrame(NOTIFY_METHODS.authUpdate, { _meta: { authUri } }));
    const end = await flows.awaitEnd(deviceFlowId, signal);
    if (end?.status === 'authorized') return;
    // Reached when the flow ended without authorization or gave no end at all; the flow's own hint
    // is preferred as the message.
    throw new RequestError(end?.hint ?? 'The sign-in was cancelled.', 'sign_in_failed');
  } finally {
    // One that others have begun goes on without this client.
    if (signal.aborted && !attached) await flows.cancel(deviceFlowId);
  }
}
