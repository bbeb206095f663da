import { join, relative } from 'node:path';
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import { realpathNearestExisting } from '@tarn-code/core/utils/paths/symlinks';
import { t } from '../../../i18n/translate.ts';
import { describeQuestion, runsElsewhere } from '../../../text/approvalQuestion.ts';
import { expandTabs } from '../../../text/textWidth.ts';
import { makePlanVisible } from '../../../text/visiblePlan.ts';
import { makeCommandVisible, makeVisible, makeVisibleLine } from '../../../text/visibleText.ts';
import { type DrawnRow, drawDiff } from '../../components/messages/drawDiff.ts';
import { drawWholeCode } from '../../markdown/codeBlock.ts';
import { drawMarkdown } from '../../markdown/drawMarkdown.ts';
import { getWidestWidth } from '../../markdown/fitRows.ts';
import { wrapRows } from '../../markdown/wrapText.ts';
import { themeManager } from '../../themes/themeManager.ts';
import type { WaitingApproval } from './waitingApprovals.ts';

type ShownApproval = Pick<WaitingApproval, 'details' | 'toolName' | 'args' | 'asker'>;

/** The title of the question, which has one row. */
export function describeApproval(
  { details, asker }: Pick<ShownApproval, 'details' | 'asker'>,
  folder: string,
): string {
  const isQuestion = details.type === 'ask_user_question';
  const question = isQuestion ? t('Question') : describeQuestion(details, folder);
  return asker ? `${t('{{name}} asks:', { name: asker })} ${question}` : question;
}

/** All of what is to be approved, row by row, with what is cut out of the title. */
export function drawApprovalBody(approval: ShownApproval, width: number, folder = ''): DrawnRow[] {
  const { details, toolName, args } = approval;
  const isTitleCut = getWidestWidth(describeApproval(approval, folder)) > width;
  switch (details.type) {
    case 'edit':
      return [
        ...drawTarget(details.filePath, isTitleCut, width, folder),
        ...drawDiff(details.fileDiff, details.fileName, width),
      ];
    case 'exec':
      return [
        ...(runsElsewhere(details, folder)
          ? drawTarget(details.directory, isTitleCut, width, folder)
          : []),
        ...drawText(makeCommandVisible(details.command), width, 'bash'),
      ];
    case 'mcp':
      return [
        ...(isTitleCut ? drawText(describeQuestion(details, folder), width) : []),
        ...drawText(JSON.stringify(args, undefined, 2), width, 'json'),
      ];
    case 'info':
      // The prompt alone, a pattern perhaps, doesn't tell what is going to happen with it.
      return [
        ...[
          `${toolName} ${details.prompt}`,
          ...(details.urls ?? []).filter(url => !details.prompt.includes(url)),
        ].flatMap(text => wrapRows(makeVisibleLine(text), Math.max(1, width), { hard: true })),
        ...(details.script ? drawText(`\n${details.script}`, width, 'javascript') : []),
      ];
    case 'plan':
      return drawMarkdown(makePlanVisible(details.plan), {
        contentWidth: width,
        isPending: false,
        showsLinks: false,
        enableInlineMath: true,
      }).flatMap(({ rows }) => rows);
    case 'ask_user_question':
      return [];
  }
}

/** The whole path, where the question has no room for it or names a link that leads elsewhere. */
function drawTarget(path: string, isTitleCut: boolean, width: number, folder: string): DrawnRow[] {
  const plain = join(realpathNearestExisting(folder), relative(folder, path));
  const target = realpathNearestExisting(path);
  if (target === plain && !isTitleCut) return [];
  return drawText(`→ ${makeVisibleLine(tildeifyPath(target === plain ? path : target))}`, width);
}

/** Cut where a row ends, so that not even a blank is missing. */
function drawText(text: string, width: number, language?: string): DrawnRow[] {
  return drawWholeCode(expandTabs(makeVisible(text)), {
    language,
    width: Math.max(1, width),
    theme: themeManager.getActiveTheme(),
  });
}
