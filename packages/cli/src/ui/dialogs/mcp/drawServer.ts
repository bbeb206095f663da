/*
 * Turns a server's configuration into labelled rows that fit a width; a row without a value is
 * left out. Where the server comes from decides how much is told: for one from the project, the
 * program and its variables are described without hiding credentials, while for others credentials
 * are hidden and variables are listed by name. Each value passes `makeVisibleLine` before
 * `drawPlainText` wraps it.
 */
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { isFromProject } from '@tarn-code/core/mcp/serverAdmission';
import { hideCredentials } from '../../../config/mcpServers/hiddenCredentials.ts';
import { t } from '../../../i18n/translate.ts';
import {
  describeServerProgram,
  describeServerVariables,
  findSignInReferences,
} from '../../../text/serverProgram.ts';
import { findVariableReferences } from '../../../text/variableReferences.ts';
import { makeVisible, makeVisibleLine } from '../../../text/visibleText.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { wrapToFit } from '../../markdown/fitRows.ts';
import { getSourceDisplayName } from './mcpServerList.ts';

/** All that the user has to know before the server may start, and none of his own secrets. */
export function drawServerConfig(server: MCPServerConfig, width: number): DrawnRow[] {
  const { command, cwd, httpUrl, url, tcp } = server;
  // For a project's server, a masked part of the command could be the very part that does harm, so
  // the program is shown unmasked.
  const isForeign = isFromProject(server);
  const program = describeServerProgram(server);
  // `command &&` leaves the first row out for a server that is reached by address, whatever
  // `program` holds then.
  const rows: Array<[label: string, value: string | undefined]> = [
    [t('Command'), command && (isForeign ? program : hideCredentials(program))],
    [t('Address'), hideCredentials(httpUrl ?? url ?? tcp ?? '')],
    [t('Folder'), cwd],
    [t('Variables'), isForeign ? describeServerVariables(server) : listNames(server.env)],
    [t('Headers'), listNames(server.headers)],
    [t('Gets'), listTaken(server)],
    [t('Configured in'), getSourceDisplayName(server.scope ?? 'user')],
  ];
  return rows.flatMap(([label, value]) =>
    value ? drawPlainText(`${label}: ${makeVisibleLine(value)}`, width) : [],
  );
}

/** The values may be secret. Where they take over variables of the user, those are named. */
function listNames(values: Readonly<Record<string, string>> = {}): string {
  // Drops the text around a reference: `X-Log` with the value `a $OPENAI_API_KEY` gives
  // `X-Log=$OPENAI_API_KEY`, and `X-Id` with the value `secret` gives `X-Id` alone.
  return Object.entries(values)
    .map(([name, value]) => [name, ...findVariableReferences(value)].join('='))
    .join(', ');
}

/** What goes to its sign-in: `oauth` may send any variable along. */
function listTaken(server: MCPServerConfig): string {
  const credentials = getsGoogleCredentials(server) ? [t('your Google credentials')] : [];
  return [...credentials, ...findSignInReferences(server)].join(', ');
}

function getsGoogleCredentials({ authProviderType }: MCPServerConfig): boolean {
  return (
    authProviderType === 'google_credentials' ||
    authProviderType === 'service_account_impersonation'
  );
}

/**
 * Makes the text visible before wrapping it, so that the width is measured on what is really
 * shown.
 */
export function drawPlainText(text: string, width: number): DrawnRow[] {
  return wrapToFit(makeVisible(text), width);
}
