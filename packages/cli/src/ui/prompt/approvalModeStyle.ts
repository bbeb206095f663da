/*
 * Turns an approval mode into colours of the theme, and for the prompt also into the sign before
 * the text. The prompt has a mapping of its own: `plan` and `default` stay without colour there,
 * and `auto-edit` and `yolo` take dim shades.
 */
import { theme } from '../themes/semanticColors.ts';

export interface ApprovalModePromptStyle {
  /** Drawn before the text. */
  prefix: string;
  color?: string;
}

/** The colour that stands for an approval mode, in the footer too. */
export function getApprovalModeIndicatorColor(approvalMode: string): string | undefined {
  switch (approvalMode) {
    case 'plan':
      return theme.status.success;
    case 'default':
      return theme.text.secondary;
    case 'auto-edit':
      return theme.status.warning;
    case 'auto':
      return theme.text.link;
    case 'yolo':
      return theme.status.error;
    default:
      return undefined;
  }
}

export function getApprovalModePromptStyle(approvalMode: string): ApprovalModePromptStyle {
  const color = getPromptColor(approvalMode);
  // Without a colour the key is absent, not undefined: `plan` gives just `{ prefix: '>' }`.
  return { prefix: approvalMode === 'yolo' ? '*' : '>', ...(color && { color }) };
}

function getPromptColor(approvalMode: string): string | undefined {
  switch (approvalMode) {
    case 'auto-edit':
      return theme.status.warningDim;
    case 'auto':
      return theme.text.link;
    case 'yolo':
      return theme.status.errorDim;
    default:
      return undefined;
  }
}
