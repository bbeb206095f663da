/*
 * Answers with facts about the program and its session. An interactive session gets the collected
 * data as an item to draw and nothing is returned; other modes get it as lines of text in a
 * message.
 */
import { collectSystemInfo, type SystemInfo } from '../../diagnostics/systemInfo.ts';
import { t } from '../../i18n/translate.ts';
import { formatOs } from '../../text/systemInfoFields.ts';
import type { CommandAction } from '../model/slashCommand.ts';

export const about: CommandAction = async ({ services, ui, executionMode }) => {
  const systemInfo = collectSystemInfo(services.config, services.settings);
  if (executionMode !== 'interactive') {
    return { type: 'message', messageType: 'info', content: formatAbout(systemInfo) };
  }
  ui.addItem({ type: 'about', systemInfo }, Date.now());
  return undefined;
};

function formatAbout(info: SystemInfo): string {
  const facts: Array<[label: string, value: string | undefined]> = [
    [t('Model'), info.modelVersion || t('not set')],
    [t('Fast Model'), info.fastModel || t('not set')],
    [t('Auth'), info.selectedAuthType || t('not set')],
    [t('Platform'), formatOs(info)],
    ['Node.js', info.runtimeVersion],
    [t('Session'), info.sessionId],
  ];
  // A line without a value is dropped here, whereas the model, for instance, is shown as `not
  // set`.
  const rest: typeof facts = [
    [t('Git commit'), info.gitCommit],
    [t('IDE'), info.ideClient],
    ['LSP', info.lspStatus],
  ];
  return [
    `Tarn Code v${info.cliVersion}`,
    ...[...facts, ...rest.filter(([, value]) => value)].map(fact => fact.join(': ')),
  ].join('\n');
}
