import {
  ApprovalMode,
  formatApprovalModeError,
  isStricterMode,
  parseApprovalModeValue,
  readApprovalMode,
} from '@tarn-code/core/config/approvalMode';
import { defaultApprovalMode } from '@tarn-code/core/permissions/modes/setApprovalMode';
import type { CliArgs } from './options/parseArguments.ts';
import type { Settings } from './settingsSchema/settingsSchema.ts';

export interface ApprovalModeChoice {
  mode: ApprovalMode;
  warnings: string[];
}

/** What a session starts in: never looser than the user asked, and strict in a distrusted folder. */
export function chooseApprovalMode(
  argv: Pick<CliArgs, 'approvalMode'>,
  settings: Settings,
  isTrusted: boolean | undefined,
  isForChat = false,
): ApprovalModeChoice {
  const warnings: string[] = [];
  let mode = defaultApprovalMode();
  const setting: unknown = settings.tools?.approvalMode;
  if (argv.approvalMode !== undefined) {
    mode = parseApprovalModeValue(argv.approvalMode);
  } else if (setting !== undefined) {
    const read = readApprovalMode(setting);
    if (read) mode = read;
    else warnings.push(`tools.approvalMode: ${formatApprovalModeError(String(setting))}`);
  }
  // The user has chosen it for himself. What members of a chat may do is chosen for their channel.
  if (isForChat && isStricterMode(ApprovalMode.DEFAULT, mode)) mode = ApprovalMode.DEFAULT;
  const isPrivileged = mode !== ApprovalMode.PLAN && mode !== ApprovalMode.DEFAULT;
  if (isPrivileged && isTrusted === false) {
    warnings.push(`This folder is not trusted: approval mode "${mode}" is off, "default" is used.`);
    mode = ApprovalMode.DEFAULT;
  }
  return { mode, warnings };
}
