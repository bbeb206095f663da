import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { hideCredentials } from '../../../config/mcpServers/hiddenCredentials.ts';
import { findEnvReferences } from '../../../config/settings/envReferences.ts';
import { t } from '../../../i18n/translate.ts';
import { makeVisible, makeVisibleLine } from '../../../text/visibleText.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { getSourceDisplayName } from './mcpServerList.ts';

/** All that the user has to know before the server may start, and none of its secrets. */
export function drawServerConfig(server: MCPServerConfig, width: number): DrawnRow[] {
  const { command, args = [], cwd, httpUrl, url, tcp } = server;
  const rows: Array<[label: string, value: string | undefined]> = [
    [t('Command'), command && hideCredentials([command, ...args].map(quoteWord).join(' '))],
    [t('Address'), hideCredentials(httpUrl ?? url ?? tcp ?? '')],
    [t('Folder'), cwd],
    [t('Variables'), listNames(server.env)],
    [t('Headers'), listNames(server.headers)],
    [t('Gets'), getsGoogleCredentials(server) ? t('your Google credentials') : undefined],
    [t('Configured in'), getSourceDisplayName(server.scope ?? 'user')],
  ];
  return rows.flatMap(([label, value]) =>
    value ? drawPlainText(`${label}: ${makeVisibleLine(value)}`, width) : [],
  );
}

/** The values may be secret. Where they take over variables of the user, those are named. */
function listNames(values: Readonly<Record<string, string>> = {}): string {
  return Object.entries(values)
    .map(([name, value]) => [name, ...findEnvReferences(value)].join('='))
    .join(', ');
}

function getsGoogleCredentials({ authProviderType }: MCPServerConfig): boolean {
  return (
    authProviderType === 'google_credentials' ||
    authProviderType === 'service_account_impersonation'
  );
}

/** Where one argument ends must be seen. */
function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : JSON.stringify(word);
}

export function drawPlainText(text: string, width: number): DrawnRow[] {
  return wrapText(makeVisible(text), width, { hard: true }).map(line => ({ text: line }));
}
