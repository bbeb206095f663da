import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { formatDisplayPath } from '@tarn-code/core/utils/paths/paths';
import { t } from '../../../i18n/translate.ts';
import { type DrawnRow, drawDiff } from '../../components/messages/drawDiff.ts';
import { drawCodeLines } from '../../markdown/codeBlock.ts';
import { drawMarkdown } from '../../markdown/drawMarkdown.ts';
import { expandTabs } from '../../text/textWidth.ts';
import { makeVisible } from '../../text/visibleText.ts';
import { themeManager } from '../../themes/themeManager.ts';
import type { WaitingApproval } from './waitingApprovals.ts';

/** Without a trailing blank, and with everything in it that a terminal would hide. */
export function describeQuestion(details: ToolCallConfirmationDetails, folder: string): string {
  switch (details.type) {
    case 'edit':
      return t('Apply this change to {{file}}?', {
        file: makeVisible(formatDisplayPath(details.filePath, folder)),
      });
    case 'exec':
      return t('Run this command?');
    case 'mcp':
      return t('Use the tool {{tool}} of the server {{server}}?', {
        tool: makeVisible(details.toolDisplayName),
        server: makeVisible(details.serverName),
      });
    case 'plan':
      return t('Go ahead with this plan?');
    default:
      return t('Do you want to go ahead?');
  }
}

/** All of what is to be approved, row by row. */
export function drawApprovalBody(
  { details, toolName, args }: Pick<WaitingApproval, 'details' | 'toolName' | 'args'>,
  width: number,
): DrawnRow[] {
  switch (details.type) {
    case 'edit':
      return drawDiff(details.fileDiff, details.fileName, width);
    case 'exec':
      return drawText(details.command, width, 'bash');
    case 'mcp':
      return drawText(JSON.stringify(args, undefined, 2), width, 'json');
    case 'info':
      // The prompt alone, a pattern perhaps, doesn't tell what is going to happen with it.
      return [`${toolName} ${details.prompt}`, ...(details.urls ?? [])].flatMap(text =>
        drawText(text, width),
      );
    case 'plan':
      return drawMarkdown(details.plan, {
        contentWidth: width,
        isPending: false,
        showsLinks: false,
        enableInlineMath: true,
      }).flatMap(({ lines }) => lines.map(text => ({ text })));
    case 'ask_user_question':
      return [];
  }
}

/** Cut where a row ends, so that not even a blank is missing. */
export function drawText(text: string, width: number, language?: string): DrawnRow[] {
  const source = expandTabs(makeVisible(text)).split('\n');
  const { lines } = drawCodeLines(source, {
    language,
    width: Math.max(1, width),
    theme: themeManager.getActiveTheme(),
    hasOpenLine: false,
  });
  return lines.map(line => ({ text: line }));
}
