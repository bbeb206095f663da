/*
 * Decides which actions are offered for a tool server. One table holds each action with its label
 * and its condition, and the rows whose condition holds are kept, so the order of the table is the
 * order of the result.
 */
import { t } from '../../../i18n/translate.ts';
import type { McpServerRecord } from '../../../slashCommands/shared/mcpServerRecords.ts';

export type ServerAction =
  | 'view-tools'
  | 'view-resources'
  | 'reconnect'
  | 'approve'
  | 'toggle-disable'
  | 'authenticate'
  | 'clear-auth';

export type ActionServer = Pick<
  McpServerRecord,
  'isDisabled' | 'status' | 'toolCount' | 'resourceCount' | 'hasOAuthTokens'
>;

export interface ServerActionItem {
  key: ServerAction;
  value: ServerAction;
  label: string;
}

/** What can be done with a server as it is now. */
export function getServerActions(
  server: ActionServer | undefined,
  awaitingApproval: boolean,
  offers: { canViewResources?: boolean; canApprove?: boolean } = {},
): ServerActionItem[] {
  if (!server) return [];
  const { isDisabled, hasOAuthTokens } = server;
  // Reconnecting and signing in need a server that is enabled and not waiting for approval.
  // Viewing and clearing the sign-in need only an enabled one.
  const isUsable = !isDisabled && !awaitingApproval;
  // A condition may be `undefined`, since the offers are optional; it then counts as not offered.
  // An enabled, connected server with 2 tools and no tokens gives `View tools`, `Disable` and
  // `Authenticate`.
  const rows: Array<[action: ServerAction, label: string, isOffered: boolean | undefined]> = [
    ['view-tools', t('View tools'), !isDisabled && server.toolCount > 0],
    [
      'view-resources',
      t('View resources'),
      offers.canViewResources && !isDisabled && server.resourceCount > 0,
    ],
    ['reconnect', t('Reconnect'), isUsable && server.status === 'disconnected'],
    ['approve', t('Approve'), awaitingApproval && offers.canApprove],
    ['toggle-disable', isDisabled ? t('Enable') : t('Disable'), true],
    ['authenticate', hasOAuthTokens ? t('Re-authenticate') : t('Authenticate'), isUsable],
    ['clear-auth', t('Clear Authentication'), !isDisabled && hasOAuthTokens],
  ];
  return rows.flatMap(([action, label, isOffered]) =>
    isOffered ? [{ key: action, value: action, label }] : [],
  );
}
