/*
 * Picks the view for the result of a tool call by the shape of its display. Plain strings come
 * first, then diffs, which are known by their fields, and last the displays that carry a type. The
 * readers at the end turn unchecked fields into arrays that the cases can map over, and AnsiRow
 * draws one line of terminal output. A display that fits none of this draws nothing.
 */
import type { AnsiLine, AnsiToken } from '@tarn-code/core/shell/execution/executionTypes';
import type { ToolResultDisplay } from '@tarn-code/core/tools/base/toolTypes';
import type { ReactNode } from 'react';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { AgentResultView } from './AgentResultView.tsx';
import { type DiffResult, DiffResultRenderer } from './DiffResultRenderer.tsx';
import { FindingsResult } from './FindingsResult.tsx';
import { StringResultRenderer } from './StringResultRenderer.tsx';
import { type ImageHost, TerminalImageMessage } from './TerminalImageMessage.tsx';
import { TodoRow } from './TodoRow.tsx';

interface ToolResultViewProps {
  display: ToolResultDisplay;
  renderAsMarkdown: boolean;
  availableHeight: number;
  width: number;
  config: ImageHost;
  /** The model reads it; the user only when he wants to. */
  isQuiet?: boolean;
}

/** What a call shows of its result. Displays come from transcripts too, so nothing is taken for granted. */
export function ToolResultView({
  display,
  renderAsMarkdown,
  availableHeight,
  width,
  config,
  isQuiet = false,
}: ToolResultViewProps): ReactNode {
  if (typeof display === 'string') {
    // Text of nothing but blanks and line ends would only leave empty rows.
    if (display.trim() === '') return null;
    return (
      <StringResultRenderer
        data={display}
        renderAsMarkdown={renderAsMarkdown}
        availableHeight={availableHeight}
        childWidth={width}
        isQuiet={isQuiet}
      />
    );
  }
  // This has to stand before the check for a type: a diff is told by fileDiff and fileName alone,
  // and one without a type would be dropped there.
  if (isDiffResult(display)) {
    return (
      <DiffResultRenderer data={display} availableHeight={availableHeight} childWidth={width} />
    );
  }
  if (!('type' in display)) return null;
  switch (display.type) {
    case 'mcp_app':
      return (
        <StringResultRenderer
          data={String(display['fallbackText'])}
          renderAsMarkdown={renderAsMarkdown}
          availableHeight={availableHeight}
          childWidth={width}
          isQuiet={isQuiet}
        />
      );
    case 'task_execution':
      return <AgentResultView display={display} />;
    case 'todo_list':
      // The same list stands there already.
      if (display['unchanged'] === true) return null;
      return readRecords(display['todos']).map(({ content, status }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list is drawn anew when it changes.
        <TodoRow key={index} content={String(content)} status={String(status)} />
      ));
    case 'task_list':
      // Task 3 with the subject "Fix tests" and the owner "bo" reads "#3 Fix tests (bo)"; without
      // an owner the brackets are left out. The id is the key too, so it has to differ within a
      // list.
      return readRecords(display['tasks']).map(({ id, subject, owner, status }) => (
        <TodoRow
          key={String(id)}
          content={`#${id} ${subject}${owner ? ` (${owner})` : ''}`}
          status={String(status)}
        />
      ));
    // A missing count of omitted findings is taken as 0.
    case 'findings':
      return (
        <FindingsResult
          findings={readRecords(display['findings'])}
          omitted={Number(display['omittedFindings'] ?? 0)}
          availableHeight={availableHeight}
          width={width}
        />
      );
    case 'shell_output':
      // The end of the output is kept: of 40 lines at a height of 5, the last five are drawn.
      // Cutting before mapping spares the work for rows that would not be seen.
      return readAnsiLines(display['ansiOutput'])
        .slice(-availableHeight)
        .map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row of a terminal is its place.
          <AnsiRow key={index} line={line} isQuiet={isQuiet} />
        ));
    case 'terminal_image':
      return (
        <TerminalImageMessage
          image={{
            filePath: String(display['filePath']),
            mimeType: String(display['mimeType']),
          }}
          config={config}
          contentWidth={width}
          availableHeight={availableHeight}
        />
      );
    // A type that is not known here, say from a transcript, draws nothing instead of failing.
    default:
      return null;
  }
}

/**
 * Both fields must be strings; a display with only one of them goes on to the check for its type.
 */
function isDiffResult(display: object): display is DiffResult {
  return (
    'fileDiff' in display &&
    typeof display.fileDiff === 'string' &&
    'fileName' in display &&
    typeof display.fileName === 'string'
  );
}

/**
 * Anything but an array gives an empty list, and entries that are null or no objects are left out,
 * because the callers destructure each entry and null would throw there. So [{ id: 1 }, null, 'x']
 * leaves [{ id: 1 }]. The fields stay unknown, hence the String() and Number() around them.
 */
function readRecords(value: unknown): Array<Record<string, unknown>> {
  return Array.isArray(value) ? value.filter(it => typeof it === 'object' && it !== null) : [];
}

/**
 * Checks only that each line is an array, not what its tokens hold. AnsiRow therefore takes them
 * as partial and gives a missing text a default.
 */
function readAnsiLines(value: unknown): AnsiLine[] {
  return Array.isArray(value) ? value.filter(Array.isArray) : [];
}

function AnsiRow({
  line,
  isQuiet,
}: {
  line: readonly Partial<AnsiToken>[];
  isQuiet: boolean;
}): ReactNode {
  // The quiet colour is set on the whole row, and a token with its own fg still sets its own.
  // Colours are passed on only when they are not empty. A line without tokens becomes a single
  // space, so that the row has something to draw.
  return (
    <Text wrap="truncate" {...(isQuiet && { color: theme.text.secondary })}>
      {line.length === 0
        ? ' '
        : line.map(({ text = '', fg, bg, dim, ...style }, index) => (
            <Text
              // biome-ignore lint/suspicious/noArrayIndexKey: a piece has nothing but its place.
              key={index}
              bold={style.bold}
              italic={style.italic}
              underline={style.underline}
              inverse={style.inverse}
              dimColor={dim}
              {...(fg && { color: fg })}
              {...(bg && { backgroundColor: bg })}
            >
              {text}
            </Text>
          ))}
    </Text>
  );
}
