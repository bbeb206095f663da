/*
 * Folds daemon events into a transcript state and prints that state as text. The reducer starts
 * from a fresh state on each call, so one run can't colour the next. For the text, blocks are put
 * in order of their events, rendered by kind, sanitized, indented if they belong to a tool call,
 * and joined with an empty line between them.
 */
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import type { ToolPreview } from '../previews/toolPreviews.ts';
import { inlineCode, renderQuestion } from '../rendering/safeMarkdown.ts';
import { selectTranscriptBlocksOrderedByEventId } from '../transcript/eventOrder.ts';
import { reduceDaemonTranscriptEvents } from '../transcript/reducer.ts';
import {
  createDaemonTranscriptState,
  type DaemonTranscriptBlock,
  type DaemonTranscriptState,
} from '../transcript/transcriptState.ts';
import type { DaemonUiAdapter } from './testConformance.ts';

/** A session as plain text, for scripts and logs. */
export const plainTextAdapter: DaemonUiAdapter<DaemonTranscriptState> = {
  reduce: events => reduceDaemonTranscriptEvents(createDaemonTranscriptState(), events),
  renderToText: state =>
    selectTranscriptBlocksOrderedByEventId(state)
      .map(block => {
        const indent = block.parentToolCallId === undefined ? '' : '  ';
        // Sanitizing follows rendering, so titles, option labels and commands are all covered. The
        // pattern matches at the start of each line, which indents a block of several lines as a
        // whole.
        return sanitizeTerminalText(renderBlock(block)).replaceAll(/^/gm, indent);
      })
      .join('\n\n'),
};

function renderBlock(block: DaemonTranscriptBlock): string {
  switch (block.kind) {
    case 'user':
      return [`> ${block.text}`, ...listFiles(block.images), ...listFiles(block.files)].join('\n');
    case 'thought':
      return `(${block.text})`;
    case 'assistant':
    case 'shell':
      return block.text;
    case 'status':
      return `Error: ${block.text}`;
    case 'prompt_cancelled':
      // An empty reason counts as none, so no colon is left dangling.
      return block.reason ? `Cancelled: ${block.reason}` : 'Cancelled';
    // Once resolved, the outcome takes the place of the options, which are otherwise listed as
    // "Allow / Deny".
    case 'permission':
      return [
        `? ${block.title}: ${block.resolved ?? block.options.map(({ label }) => label).join(' / ')}`,
        ...describeWish(block.preview),
      ].join('\n');
    case 'tool': {
      // Results with another kind of preview add nothing to the line.
      const result =
        block.resultPreview?.kind === 'generic' ? `\n${block.resultPreview.summary}` : '';
      return `* ${block.title ?? block.toolName ?? 'Tool call'} [${block.status ?? 'running'}]${result}`;
    }
  }
}

/** What the answer is about: the title may hold only the beginning of a command. */
function describeWish(preview: ToolPreview | undefined): string[] {
  if (preview?.kind === 'command') return [inlineCode(preview.command)];
  return preview?.kind === 'questions' ? preview.questions.map(each => renderQuestion(each)) : [];
}

function listFiles(files: readonly { type: string }[] = []): string[] {
  return files.map(({ type }) => `[${type}]`);
}
