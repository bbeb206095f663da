// Lays out styled text by itself, so that a box can count and cut lines and a selection can be copied
// as the text it came from.
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { splitGraphemes } from '@tarn-code/core/utils/text/formatters';
import { Children, Fragment, isValidElement, type ReactNode } from 'react';
import { stringWidth } from '../../text/textWidth.ts';
import type { TextRow } from '../markdown/wrapText.ts';
import { Box, Text, type TextProps } from './elements.ts';

export type SegmentStyle = Omit<TextProps, 'children' | 'wrap'> & {
  /** False for text that a copied selection leaves out. */
  selectable?: boolean;
};

export interface StyledSegment {
  text: string;
  props: SegmentStyle;
}

export interface LineMetadata {
  /** Lines of one text share it. */
  flowKey: string;
  /** The text itself breaks here; otherwise only the layout does. */
  breakAfter: boolean;
  /** What stands between this line and the next in a copied selection. */
  joiner: string;
}

export interface StyledLines {
  lines: StyledSegment[][];
  /** One for each line. */
  metadata: LineMetadata[];
}

/**
 * Wraps a text, or a row of texts. What may not wrap (`wrap="truncate"`) is a prefix, such as a
 * bullet: the following lines are indented below it.
 */
export function layoutElementAsStyledText(
  element: ReactNode,
  maxWidth: number,
  flowKey: string,
): StyledLines {
  const row = readRow(element);
  const nonWrappingContent = row
    .filter(it => !it.wraps)
    .map(({ text, props }) => ({ text, props }));
  const nonWrappingWidth = nonWrappingContent.reduce((sum, { text }) => sum + stringWidth(text), 0);
  const availableWidth = Math.max(1, maxWidth - nonWrappingWidth);
  const lines: StyledSegment[][] = [];
  const metadata: LineMetadata[] = [];
  let wrappingPart: Character[] = [];
  let wrappingPartWidth = 0;

  for (const character of row.filter(it => it.wraps).flatMap(readCharacters)) {
    if (character.text === '\n') {
      addWrappingPartToLines(true, '\n');
      continue;
    }
    if (wrappingPart.length > 0 && wrappingPartWidth + character.width > availableWidth) {
      if (character.text === ' ') {
        addWrappingPartToLines(false, ' ');
        continue;
      }
      wrapLastWord();
    }
    wrappingPart.push(character);
    wrappingPartWidth += character.width;
  }
  addWrappingPartToLines(true, '\n');
  return { lines, metadata };

  function wrapLastWord(): void {
    const blank = wrappingPart.findLastIndex(({ text }) => text === ' ');
    const isBehindText = wrappingPart.slice(0, Math.max(0, blank)).some(({ text }) => text !== ' ');
    // A word that is longer than a line is cut where the line ends.
    if (!isBehindText) {
      addWrappingPartToLines(false, '');
      return;
    }
    const word = wrappingPart.splice(blank).slice(1);
    addWrappingPartToLines(false, ' ');
    wrappingPart = word;
    wrappingPartWidth = word.reduce((sum, { width }) => sum + width, 0);
  }

  function addWrappingPartToLines(breakAfter: boolean, joiner: string): void {
    const spacer = { text: ' '.repeat(nonWrappingWidth), props: { selectable: false } };
    const indent = nonWrappingWidth > 0 ? [spacer] : [];
    const start = lines.length === 0 ? nonWrappingContent : indent;
    lines.push([...start, ...joinCharacters(wrappingPart)]);
    metadata.push({ flowKey, breakAfter, joiner });
    wrappingPart = [];
    wrappingPartWidth = 0;
  }
}

/** The same, for those who show the lines and want them to be copied as the text. */
export function layoutElementAsTextRows(
  element: ReactNode,
  maxWidth: number,
  flowKey: string,
): Array<TextRow & { segments: StyledSegment[] }> {
  const { lines, metadata } = layoutElementAsStyledText(element, maxWidth, flowKey);
  return lines.map((segments, index) => {
    const { breakAfter = true, joiner = '' } = metadata[index] ?? {};
    const start = segments.findIndex(({ props }) => props.selectable !== false);
    const lead = segments.slice(0, start < 0 ? segments.length : start);
    return {
      segments,
      text: segments.map(({ text }) => text).join(''),
      lead: lead.reduce((sum, { text }) => sum + stringWidth(text), 0),
      ...(!breakAfter && { joiner }),
    };
  });
}

interface RowText extends StyledSegment {
  wraps: boolean;
}

function readRow(node: ReactNode, props: SegmentStyle = {}, wraps = true): RowText[] {
  return Children.toArray(node).flatMap(child => {
    if (typeof child === 'string' || typeof child === 'number') {
      return [{ text: String(child).replaceAll('\t', TAB), props, wraps }];
    }
    if (!isValidElement<TextProps>(child)) {
      debugReportError('This can not be laid out as text.', child);
      return [];
    }
    const { children, wrap, ...style } = child.props;
    if (child.type === Text) {
      return readRow(children, { ...props, ...style }, wraps && !wrap?.startsWith('truncate'));
    }
    if (child.type === Box || child.type === Fragment) return readRow(children, props, wraps);
    debugReportError('Only texts and boxes of texts can be laid out as text.', child);
    return [];
  });
}

const TAB = '    ';

interface Character extends StyledSegment {
  width: number;
}

function readCharacters({ text, props }: RowText): Character[] {
  return splitGraphemes(text).map(character => ({
    text: character,
    props,
    width: stringWidth(character),
  }));
}

function joinCharacters(characters: readonly Character[]): StyledSegment[] {
  const segments: StyledSegment[] = [];
  for (const { text, props } of characters) {
    const last = segments.at(-1);
    if (last?.props === props) last.text += text;
    else segments.push({ text, props });
  }
  return segments;
}

const logger = createDebugLogger('LAYOUT');

/** For developers: names an element that the layout can't handle, and where it was made. */
export function debugReportError(message: string, element: unknown): void {
  if (!logger.isEnabled()) return;
  if (!isValidElement(element)) {
    logger.error(message, `Invalid element: '${String(element)}' typeof=${typeof element}`);
    return;
  }
  const { type } = element;
  const name = typeof type === 'string' ? type : type.name || 'Unknown';
  logger.error(message, `${name}. Source: ${findSource(element)}`);
}

function findSource(element: object): string {
  try {
    const source: unknown = Reflect.get(element, '_source');
    if (typeof source === 'object' && source && 'fileName' in source && 'lineNumber' in source) {
      return `${source.fileName}:${source.lineNumber}`;
    }
  } catch (error) {
    logger.error('Error while trying to get file name:', error);
  }
  return '<Unknown file>';
}
