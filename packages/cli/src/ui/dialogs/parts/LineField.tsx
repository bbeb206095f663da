/*
 * Draws a one-line input with a prompt, a cursor and an optional error below. Keys go through the
 * text buffer, which holds the text and the cursor offset; the drawing takes both from there,
 * masks a secret and cuts out the part around the cursor. Since the buffer owns the text, the
 * caller hears of it through callbacks and can not set it later by a prop.
 */
import { type ReactNode, useRef } from 'react';
import { stringWidth } from '../../../text/textWidth.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { toOneLine } from '../../components/shared/lineInput.ts';
import { Placeholder } from '../../components/shared/Placeholder.tsx';
import { getSoftwareCursorBackground } from '../../components/shared/softwareCursor.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { wrapText } from '../../markdown/wrapText.ts';
import { Box, type DOMElement, Text } from '../../renderer/elements.ts';
import { useTerminalCursor } from '../../renderer/terminalCursor.ts';
import { useTextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { theme } from '../../themes/semanticColors.ts';
import { cutAroundCursor, maskSecret } from './fieldView.ts';

interface LineFieldProps {
  width: number;
  /** Read once. What the user types is the field's own until it is gone. */
  initialText?: string;
  placeholder?: string;
  /** Stands below, and the text stays as it was typed. */
  error?: string | undefined;
  /** Nobody who looks at the screen can read it. */
  isSecret?: boolean;
  isFocused?: boolean;
  onChange?: (text: string) => void;
  /**
   * Gets the text as it stands, even when it is empty, and the real text of a secret rather than
   * its dots.
   */
  onSubmit: (text: string) => void;
  /** The step back. */
  onEscape?: () => void;
}

/** One line of text. The arrow keys up and down are left to the dialog. */
export function LineField({
  width,
  initialText = '',
  placeholder = '',
  error,
  isSecret = false,
  isFocused = true,
  onChange,
  onSubmit,
  onEscape,
}: LineFieldProps): ReactNode {
  // The field cuts the line to its width itself, so the buffer gets a width that no line reaches.
  const buffer = useTextBuffer({
    initialText: toOneLine(initialText),
    viewportWidth: Number.MAX_SAFE_INTEGER,
    viewportHeight: 1,
  });
  useKeypress(
    key => {
      if (keyMatchers.submit(key)) return onSubmit(buffer.text);
      if (keyMatchers.escape(key)) return onEscape?.();
      // These keys must return before the buffer sees them, or the field could get a second line.
      if (keyMatchers.newline(key) || keyMatchers.selectionUp(key)) return;
      if (keyMatchers.selectionDown(key)) return;
      const before = buffer.text;
      // A paste can bring line breaks along, so it is made one line before it goes in.
      buffer.handleInput(key.paste ? { ...key, sequence: toOneLine(key.sequence) } : key);
      // Moving the cursor changes no text, and so reports nothing.
      if (buffer.text !== before) onChange?.(buffer.text);
    },
    { isActive: isFocused },
  );

  const { text } = buffer;
  const shown = isSecret ? maskSecret(text) : text;
  // The mask ends at 40 dots, so in a longer secret the offset can lie behind it and is held at
  // its end.
  const cursor = Math.min(buffer.cursorOffset, shown.length);
  const view = cutAroundCursor(shown, cursor, width - PROMPT.length);
  const errorRows = error ? wrapText(makeVisible(error), width, { hard: true }) : [];
  const node = useRef<DOMElement>(null);
  // The column counts cells, not characters: after the prompt and "日本" it is 2 + 4 = 6.
  useTerminalCursor(node, isFocused ? PROMPT.length + stringWidth(view.before) : undefined);
  return (
    <Box ref={node} flexDirection="column" flexShrink={0}>
      <Text wrap="truncate">
        <Text color={isFocused ? theme.text.accent : theme.text.secondary}>{PROMPT}</Text>
        {text === '' ? (
          <Placeholder text={placeholder} hasCursor={isFocused} />
        ) : (
          <>
            {view.before}
            <Text {...(isFocused && { backgroundColor: getSoftwareCursorBackground() })}>
              {view.at}
            </Text>
            {view.after}
          </>
        )}
      </Text>
      {errorRows.map((row, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a row has nothing but its place.
        <Text key={index} color={theme.status.error}>
          {row}
        </Text>
      ))}
    </Box>
  );
}

const PROMPT = '> ';
