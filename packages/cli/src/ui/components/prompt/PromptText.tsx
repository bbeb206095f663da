/*
 * Draws the visible part of a wrapped text buffer with its prefix, placeholder and cursor.
 * PromptInput sizes the buffer with getMaxRows and getTextWidth, so the rows that arrive here
 * already fit the box. A render cuts the window out of the visual rows, finds the logical line
 * behind each one and hands PromptRow that line's highlighted pieces with the offset of the row.
 * While the input has the focus, an effect then reports where the terminal's own cursor belongs.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import type { SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import { cpLen } from '../../../text/textWidth.ts';
import { getApprovalModePromptStyle } from '../../prompt/approvalModeStyle.ts';
import {
  getPhysicalCursorPosition,
  type PhysicalCursorPosition,
} from '../../prompt/cursorPosition.ts';
import { type HighlightToken, parseInputForHighlighting } from '../../prompt/highlighting.ts';
import { Box, type DOMElement, Text } from '../../renderer/elements.ts';
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { theme } from '../../themes/semanticColors.ts';
import { Placeholder } from '../shared/Placeholder.tsx';
import { PromptRow } from './PromptRow.tsx';
import { TextInputMouseController } from './TextInputMouseController.tsx';

/** A longer text scrolls, also where a low terminal has to show what it is an answer to. */
export function getMaxRows(terminalRows: number): number {
  // Half the terminal less one row, held between 2 and 10: 24 rows would give 11 and are cut to
  // 10, 16 give 7, and 5 would give 1 and are raised to 2.
  return Math.min(10, Math.max(2, Math.floor(terminalRows / 2) - 1));
}

const PREFIX_WIDTH = 2;
/** For the cursor behind a full row, and the blank that ends one. */
const SPARE_CELLS = 2;

/** The cells of a box that text can be wrapped into. */
export function getTextWidth(boxWidth: number): number {
  // A box of 60 cells leaves 56 for text. The lower bound keeps the width positive in a box of 4
  // cells or fewer.
  return Math.max(1, boxWidth - PREFIX_WIDTH - SPARE_CELLS);
}

interface PromptTextProps {
  slashCommands: readonly SlashCommand[];
  approvalMode: string;
  width: number;
  maxRows: number;
  isFocused: boolean;
  /** Where the terminal's own cursor belongs after each frame. */
  onCursorPosition?: ((position: PhysicalCursorPosition | undefined) => void) | undefined;
  buffer: TextBuffer;
  shellModeActive: boolean;
  isSearchingHistory: boolean;
  /** A likely next prompt. */
  suggestion: string | undefined;
  takesMouse: boolean;
}

/** The framed rows of the text, with their cursor. */
export function PromptText({
  buffer,
  shellModeActive,
  isSearchingHistory,
  suggestion,
  approvalMode,
  isFocused,
  slashCommands,
  width,
  maxRows,
  onCursorPosition,
  takesMouse,
}: PromptTextProps): ReactNode {
  const node = useRef<DOMElement>(null);
  const lineElements = useRef<DOMElement>(null);
  // The first effect reports with false; setting the state brings a second render, whose effect
  // reports with true.
  const [hasMeasured, setHasMeasured] = useState(false);
  const { visualScrollRow, allVisualLines, visualToLogicalMap, lines } = buffer;
  const [cursorRow, cursorCol] = buffer.visualCursor;
  const rows = allVisualLines.slice(visualScrollRow, visualScrollRow + maxRows);
  const style = getApprovalModePromptStyle(approvalMode);
  const color = shellModeActive ? theme.text.link : style.color;

  // Has no list of dependencies on purpose: any render can move the box or the cursor, so the
  // position is worked out after each one.
  useEffect(() => {
    if (!hasMeasured) setHasMeasured(true);
    // Another field may have it.
    if (!isFocused) return;
    onCursorPosition?.(
      getPhysicalCursorPosition(node.current, {
        hasMeasured,
        showCursor: isFocused,
        linesToRender: rows,
        prefixWidth: PREFIX_WIDTH,
        cursorVisualRow: cursorRow,
        cursorVisualCol: cursorCol,
        scrollVisualRow: visualScrollRow,
      }),
    );
  });
  // Does its work in the cleanup alone, when the focus goes or the input is unmounted. As a
  // cleanup of the effect above it would withdraw the position at every render.
  useEffect(
    () => (isFocused ? () => onCursorPosition?.(undefined) : undefined),
    [isFocused, onCursorPosition],
  );

  // A long line covers several rows but is parsed once. The map lives for one render only, so it
  // can't hold pieces of an older text or mode.
  const tokensOfLines = new Map<number, readonly HighlightToken[]>();
  const getTokens = (line: number) => {
    const known = tokensOfLines.get(line);
    if (known) return known;
    const text = lines[line] ?? '';
    const tokens: readonly HighlightToken[] = shellModeActive
      ? [{ text, type: 'default' }]
      : parseInputForHighlighting(text, line, slashCommands);
    tokensOfLines.set(line, tokens);
    return tokens;
  };

  return (
    <Box
      ref={node}
      width={width}
      flexDirection="column"
      borderStyle="single"
      borderLeft={false}
      borderRight={false}
      borderColor={color ?? theme.border.default}
    >
      {takesMouse && (
        <TextInputMouseController
          linesRef={lineElements}
          buffer={buffer}
          visibleLineCount={rows.length}
        />
      )}
      <Box>
        <Box width={PREFIX_WIDTH} flexShrink={0}>
          {visualScrollRow === 0 && (
            <Text color={color}>
              {isSearchingHistory ? '?' : shellModeActive ? '!' : style.prefix}
            </Text>
          )}
        </Box>
        <Box ref={lineElements} flexDirection="column">
          {buffer.text === '' && (
            <Placeholder
              text={getPlaceholder(shellModeActive, isSearchingHistory, suggestion)}
              hasCursor={isFocused}
            />
          )}
          {(buffer.text === '' ? [] : rows).map((row, index) => {
            // Counted over all rows, not just the visible ones: scrolled by 5, the third drawn row
            // is row 7. The map gives its logical line and the offset in code points at which it
            // starts there.
            const visualRow = visualScrollRow + index;
            const [line, start] = visualToLogicalMap[visualRow] ?? [0, 0];
            return (
              <PromptRow
                key={visualRow}
                tokens={getTokens(line)}
                start={start}
                length={cpLen(row)}
                cursorCol={isFocused && visualRow === cursorRow ? cursorCol : undefined}
              />
            );
          })}
        </Box>
      </Box>
    </Box>
  );
}

/**
 * The search goes before shell mode, and a suggestion shows only when neither is on.
 */
function getPlaceholder(
  shellModeActive: boolean,
  isSearchingHistory: boolean,
  suggestion: string | undefined,
): string {
  if (isSearchingHistory) return t('type to search');
  if (shellModeActive) return t('Type a shell command');
  return suggestion ?? t('Type a prompt, / for commands, @ for files');
}
