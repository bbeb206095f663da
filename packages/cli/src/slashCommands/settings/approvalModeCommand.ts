import {
  APPROVAL_MODES,
  ApprovalMode,
  isStricterMode,
  readApprovalMode,
} from '@tarn-code/core/config/approvalMode';
import type { Config } from '@tarn-code/core/config/config';
import { mayRunProjectCode, TrustGateError } from '@tarn-code/core/config/trustVerdict';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import type { CommandAction } from '../model/slashCommand.ts';
import { formatApprovalModeName } from './approvalModeTexts.ts';

export const approvalMode: CommandAction = async (context, args) => {
  const {
    services: { config },
    executionMode,
    ui,
  } = context;
  const answer = (content: string, messageType: 'info' | 'error' = 'error') =>
    ({ type: 'message', messageType, content }) as const;
  const arg = args.trim();
  if (!arg && config && executionMode !== 'interactive') {
    const name = formatApprovalModeName(config.getApprovalMode());
    return answer(`${t('Approval mode')}: ${name}`, 'info');
  }
  if (!arg) return { type: 'dialog', dialog: 'approval-mode' };
  const mode = readApprovalMode(arg);
  if (!mode) {
    const modes = APPROVAL_MODES.join(', ');
    return answer(t('Invalid approval mode "{{arg}}". Valid modes: {{modes}}', { arg, modes }));
  }
  if (!config) return answer(t('The session is still starting.'));
  try {
    assertUserWasAsked(config, mode);
    const { changeApprovalMode } = await import('../../ui/prompt/changeApprovalMode.ts');
    await changeApprovalMode(config, mode, item => ui.addItem(item, Date.now()));
  } catch (error) {
    return answer(getErrorMessage(error));
  }
  return answer(
    t('Approval mode set to "{{mode}}"', { mode: formatApprovalModeName(mode) }),
    'info',
  );
};

/** Behind a daemon, programs speak for a user who may never have seen the question about the folder. */
function assertUserWasAsked(config: Config, mode: ApprovalMode): void {
  const isLooser = isStricterMode(ApprovalMode.DEFAULT, mode);
  const isAsked = config.getChannel() !== 'daemon' || mayRunProjectCode(config.isTrustedFolder());
  if (isLooser && !isAsked) throw new TrustGateError();
}
