import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { t } from '../../../i18n/translate.ts';
import { makeVisible, makeVisibleLine } from '../../../text/visibleText.ts';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { getSourceDisplayName } from './mcpServerList.ts';

/** All that somebody has to know before the server may start, and none of its secrets. */
export function drawServerConfig(server: MCPServerConfig, width: number): DrawnRow[] {
  const { command, args = [], cwd, httpUrl, url, tcp } = server;
  const rows: Array<[label: string, value: string | undefined]> = [
    [t('Command'), command && [command, ...args].map(quoteWord).join(' ')],
    [t('Address'), httpUrl ?? url ?? tcp],
    [t('Folder'), cwd],
    [t('Variables'), Object.keys(server.env ?? {}).join(', ')],
    [t('Headers'), Object.keys(server.headers ?? {}).join(', ')],
    [t('Configured in'), getSourceDisplayName(server.scope ?? 'user')],
  ];
  return rows.flatMap(([label, value]) =>
    value ? drawPlainText(`${label}: ${makeVisibleLine(value)}`, width) : [],
  );
}

/** Where one argument ends must be seen. */
function quoteWord(word: string): string {
  return /^[^\s'"]+$/.test(word) ? word : JSON.stringify(word);
}

export function drawPlainText(text: string, width: number): DrawnRow[] {
  return wrapText(makeVisible(text), width, { hard: true }).map(line => ({ text: line }));
}
