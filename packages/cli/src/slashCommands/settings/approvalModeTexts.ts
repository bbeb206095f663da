import type { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { t } from '../../i18n/translate.ts';

interface ModeTexts {
  name: string;
  description: string;
}

function getTexts(): Record<ApprovalMode, ModeTexts> {
  return {
    plan: {
      name: t('plan mode'),
      description: t('Analyze only, do not modify files or execute commands'),
    },
    default: {
      name: t('Ask permissions'),
      description: t('Require approval for file edits or shell commands'),
    },
    'auto-edit': {
      name: t('auto-accept edits'),
      description: t('Automatically approve file edits'),
    },
    auto: {
      name: t('Auto mode'),
      description: t('Use classifier to automatically approve safe tool calls'),
    },
    yolo: { name: t('YOLO mode'), description: t('Automatically approve all tools') },
  };
}

/** Any other value is shown as it is, here and below. */
export function formatApprovalModeName(mode: string): string {
  return findTexts(mode)?.name ?? mode;
}

export function formatApprovalModeDescription(mode: string): string {
  return findTexts(mode)?.description ?? mode;
}

function findTexts(mode: string): ModeTexts | undefined {
  const texts: Partial<Record<string, ModeTexts>> = getTexts();
  return Object.hasOwn(texts, mode) ? texts[mode] : undefined;
}
