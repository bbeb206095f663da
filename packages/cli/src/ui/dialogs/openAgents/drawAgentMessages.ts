/** The conversation of an agent as rows of the screen. */
import type { AgentMessage } from '@tarn-code/core/agents/runtime/agentMessages';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import type { DrawnRow } from '../../components/messages/drawDiff.ts';
import { colorize } from '../../markdown/colorCarry.ts';
import { drawMarkdown } from '../../markdown/drawMarkdown.ts';
import { supportsHyperlinks } from '../../terminal/hyperlinkSupport.ts';
import { theme } from '../../themes/semanticColors.ts';
import { drawText } from '../parts/drawText.ts';

/**
 * Draws the finished messages in order and puts the answer still being streamed behind them.
 * Streamed text that is blank adds no rows.
 */
export function drawAgentMessages(
  messages: readonly AgentMessage[],
  streamedText: string,
  width: number,
): DrawnRow[] {
  const rows = messages.flatMap(message => drawMessage(message, width));
  return streamedText.trim() ? [...rows, ...drawAnswer(streamedText, width, true)] : rows;
}

/**
 * Each role has its own look. Only answers go through Markdown; the others are plain text in one
 * colour.
 */
function drawMessage({ role, content, metadata }: AgentMessage, width: number): DrawnRow[] {
  // Missing metadata gives an empty name, not the word "undefined".
  const tool = String(metadata?.['toolName'] ?? '');
  switch (role) {
    case 'assistant':
      return drawAnswer(content, width, false);
    case 'user':
      return [{ text: ' ' }, ...paint(drawText(`> ${content}`, width), theme.text.accent)];
    case 'tool_call':
      return paint([{ text: sanitizeLine(`● ${tool} ${content}`) }], theme.text.secondary);
    case 'tool_result':
      // Only an explicit false draws a row. A result that succeeded, or doesn't say, adds nothing,
      // and the row of its call stands alone.
      return metadata?.['success'] === false
        ? paint([{ text: sanitizeLine(`  ✖ ${content}`) }], theme.status.error)
        : [];
    case 'info':
      return paint(drawText(content, width), theme.text.secondary);
    default:
      // The remaining roles double as names of status colours, so a new role needs a colour of
      // that name or a case of its own.
      return paint(drawText(content, width), theme.status[role]);
  }
}

/**
 * Pending text is drawn by the same path as a finished answer, with only the flag telling
 * drawMarkdown that more may come.
 */
function drawAnswer(text: string, width: number, isPending: boolean): DrawnRow[] {
  const options = { showsLinks: supportsHyperlinks(), enableInlineMath: true };
  const blocks = drawMarkdown(text, { contentWidth: width, isPending, ...options });
  // Empty rows get a blank, like the spacer before a user message, so that each row has something
  // to draw.
  return blocks.flatMap(({ rows }) => rows.map(row => ({ ...row, text: row.text || ' ' })));
}

/**
 * Keeps nothing of a row but its text. Answers don't pass through here, so their other fields
 * survive.
 */
function paint(rows: readonly DrawnRow[], color: string | undefined): DrawnRow[] {
  return rows.map(({ text }) => ({ text: colorize(text, color) }));
}
