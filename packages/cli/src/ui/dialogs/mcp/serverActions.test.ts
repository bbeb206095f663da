/*
 * Compares the labels offered for a server in several states, including their order. Both optional
 * offers are made in each case, so an entry is missing only because of the server's state.
 */
import { expect, test } from 'vitest';
import { type ActionServer, getServerActions } from './serverActions.ts';

/**
 * The cases below spread it and override what they are about.
 */
const connected: ActionServer = {
  isDisabled: false,
  status: 'connected',
  toolCount: 2,
  resourceCount: 0,
  hasOAuthTokens: false,
};

// `Approve` is expected even for a disabled server, and `Clear Authentication` even for one that
// waits for approval, though signing in is not offered there.
test.each([
  [connected, false, ['View tools', 'Disable', 'Authenticate']],
  [
    { ...connected, status: 'disconnected', toolCount: 0 },
    false,
    ['Reconnect', 'Disable', 'Authenticate'],
  ],
  [{ ...connected, isDisabled: true, hasOAuthTokens: true }, false, ['Enable']],
  [{ ...connected, isDisabled: true }, true, ['Approve', 'Enable']],
  [
    { ...connected, toolCount: 0, hasOAuthTokens: true },
    true,
    ['Approve', 'Disable', 'Clear Authentication'],
  ],
  [
    { ...connected, resourceCount: 1, hasOAuthTokens: true },
    false,
    ['View tools', 'View resources', 'Disable', 'Re-authenticate', 'Clear Authentication'],
  ],
  [undefined, false, []],
] as const)('%j (waits: %s): %j', (server, awaitingApproval, labels) => {
  const offers = { canViewResources: true, canApprove: true };
  const actions = getServerActions(server, awaitingApproval, offers);
  expect(actions.map(({ label }) => label)).toEqual(labels);
});
