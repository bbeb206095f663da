/** What the user is asked about a call, in the same words in the terminal and in an editor. */
import { resolve } from 'node:path';
import type {
  ExecConfirmationDetails,
  ToolCallConfirmationDetails,
} from '@tarn-code/core/tools/base/toolTypes';
import { formatDisplayPath } from '@tarn-code/core/utils/paths/paths';
import { t } from '../i18n/translate.ts';
import { makeVisibleLine } from './visibleText.ts';

/** In one row, and with everything in it that a terminal would hide. */
export function describeQuestion(details: ToolCallConfirmationDetails, folder: string): string {
  switch (details.type) {
    case 'edit': {
      const place = { file: makeVisibleLine(formatDisplayPath(details.filePath, folder)) };
      return details.originalContent === null
        ? t('Create {{file}}?', place)
        : t('Apply this change to {{file}}?', place);
    }
    case 'exec':
      return describeRun(details, folder);
    case 'mcp':
      return t('Use the tool {{tool}} of the server {{server}}?', {
        tool: makeVisibleLine(details.toolDisplayName),
        server: makeVisibleLine(details.serverName),
      });
    case 'plan':
      return t('Go ahead with this plan?');
    default:
      return t('Do you want to go ahead?');
  }
}

function describeRun(details: ExecConfirmationDetails, folder: string): string {
  const { isBackground } = details;
  if (!runsElsewhere(details, folder)) {
    return isBackground ? t('Run this command in the background?') : t('Run this command?');
  }
  const place = { folder: makeVisibleLine(formatDisplayPath(details.directory, folder)) };
  return isBackground
    ? t('Run this command in {{folder}}, in the background?', place)
    : t('Run this command in {{folder}}?', place);
}

/** In another folder than that of the session. */
export function runsElsewhere(
  details: ExecConfirmationDetails,
  folder: string,
): details is ExecConfirmationDetails & { directory: string } {
  return details.directory !== undefined && resolve(details.directory) !== resolve(folder);
}
