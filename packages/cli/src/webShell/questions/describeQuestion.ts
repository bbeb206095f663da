/*
 * Picks the heading of a permission question. The first case that fits wins: a question to the
 * user, a file change, the kind of the preview, and at last the plan or the title of the call.
 * Paths, names and titles pass through makeVisibleLine on their way into it.
 */
import { readText } from '@tarn-code/core/utils/json/members';
import type { PermissionBlock } from '../../daemonClient/transcript/transcriptState.ts';
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { shortenPath } from '../conversation/shortenPath.ts';
import { isUserQuestion } from '../conversation/turns.ts';
import { readChanges } from './readChanges.ts';

/** In one sentence, with everything in it that letters can hide. */
export function describeQuestion(question: PermissionBlock, folder: string): string {
  const { preview, tool, toolCall } = question;
  if (isUserQuestion(question)) return t('The agent asks');
  // The first change alone gives its file to the heading; QuestionContent draws each of them.
  const [change] = readChanges(question);
  if (change) {
    const place = { file: makeVisibleLine(shortenPath(change.path, folder)) };
    return change.isNew ? t('Create {{file}}?', place) : t('Apply this change to {{file}}?', place);
  }
  switch (preview?.kind) {
    // The folder is named only if it differs from that of the session.
    case 'command':
      return preview.directory && preview.directory !== folder
        ? t('Run this command in {{folder}}?', { folder: makeVisibleLine(preview.directory) })
        : t('Run this command?');
    case 'mcp_invocation':
      return t('Use the tool {{tool}} of the server {{server}}?', {
        tool: makeVisibleLine(preview.toolName),
        server: makeVisibleLine(preview.serverId),
      });
    default:
      // A missing preview ends here too. The title of the call goes before that of the question.
      return tool?.toolName === 'exit_plan_mode'
        ? t('Go ahead with this plan?')
        : makeVisibleLine(readText(toolCall, 'title') ?? question.title);
  }
}
