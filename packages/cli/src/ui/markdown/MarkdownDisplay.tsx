/*
 * Draws Markdown as rows that are already laid out, for a text that still grows, a limited height
 * or a scrolled list. The unseen start of a growing text can be left out first; `drawMarkdown`
 * then makes blocks of rows, finished images replace the previews of diagrams, and `keepEnd` or
 * `keepFrom` picks the rows that fit. Colours and images may come after the first drawing: a
 * mounted component draws again, while for an image that comes after the unmount a late drawing is
 * reported.
 */
import {
  memo,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useState,
} from 'react';
import { describeLinesAbove } from '../components/shared/MaxSizedBox.tsx';
import { findDiagramImage, renderDiagramImage } from '../images/diagramImage.ts';
import { transmitImage } from '../images/imageTransmission.ts';
import type { KittyImage } from '../images/kittyImage.ts';
import { Box, LaidOutRows, Text, useStdout } from '../renderer/elements.ts';
import { setTextRows } from '../renderer/textRows.ts';
import { getColorDepth, reduceColors } from '../terminal/colorDepth.ts';
import { supportsHyperlinks } from '../terminal/hyperlinkSupport.ts';
import { theme } from '../themes/semanticColors.ts';
import { colorize } from './colorCarry.ts';
import { CODE_INDENT, type DrawnBlock, drawMarkdown } from './drawMarkdown.ts';
import { reportLateDrawing, useIsUnmounted } from './lateDrawings.ts';
import { useMissingColors } from './missingColors.ts';
import { OpenCodeFollower } from './openCode.ts';
import type { SourceBlockCounts } from './sourceBlocks.ts';
import type { TextRow } from './wrapText.ts';

export interface MarkdownDisplayProps {
  text: string;
  /** More text will come. */
  isPending?: boolean;
  /** In rows. Of a longer text the end is shown. */
  availableTerminalHeight?: number;
  /**
   * In a list that the user scrolls as many rows are drawn from this one on, from `Infinity` the last
   * ones, and the others keep their room.
   */
  firstShownRow?: number;
  contentWidth: number;
  textColor?: string;
  /** What earlier entries hold, so that the numbers for copying go on. */
  sourceCopyIndexOffsets?: SourceBlockCounts;
}

/** Markdown as formatted text that fits into the width. */
export const MarkdownDisplay = memo(function MarkdownDisplay(
  props: MarkdownDisplayProps,
): ReactNode {
  const { text, isPending = false, availableTerminalHeight, contentWidth, textColor } = props;
  const { firstShownRow } = props;
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  // The initializer runs once, so the same follower sees the text at each drawing as it grows.
  const [openCode] = useState(() => new OpenCodeFollower());
  // Text can be left out before the drawing only where the end is shown: it is still growing, the
  // height is limited and the first row is `undefined` or `Infinity`. A finite first row may point
  // into the part that would be missing.
  const seen =
    isPending && availableTerminalHeight !== undefined && !Number.isFinite(firstShownRow)
      ? openCode.leaveOutUnseen(text, availableTerminalHeight, contentWidth - CODE_INDENT)
      : { text, rows: 0 };
  const drawn = drawMarkdown(seen.text, {
    contentWidth,
    isPending,
    showsLinks: supportsHyperlinks(),
    enableInlineMath: true,
    ...(textColor && { textColor }),
    ...(props.sourceCopyIndexOffsets && { sourceCopyIndexOffsets: props.sourceCopyIndexOffsets }),
  });
  useMissingColors(
    drawn,
    drawn.every(({ isComplete }) => isComplete),
    drawAgain,
  );
  const blocks = useDiagramImages(drawn, { isPending, contentWidth, availableTerminalHeight });

  const depth = getColorDepth();
  const { above, shown, below } =
    firstShownRow === undefined
      ? keepEnd(blocks, availableTerminalHeight)
      : keepFrom(blocks, availableTerminalHeight, firstShownRow);
  // What was left out before the drawing also stands above, so both counts go into the one line of
  // text or the one empty box.
  const hiddenRows = above + seen.rows;
  return (
    <Box flexDirection="column" flexShrink={0}>
      {hiddenRows > 0 &&
        (firstShownRow === undefined ? (
          <Text color={theme.text.secondary}>{describeLinesAbove(hiddenRows)}</Text>
        ) : (
          <Box height={hiddenRows} flexShrink={0} />
        ))}
      {shown.map((rows, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only added at the end.
        <Rows key={index} rows={rows} depth={depth} />
      ))}
      {below > 0 && <Box height={below} flexShrink={0} />}
    </Box>
  );
});

/** A finished block is remembered, so that its rows are the same ones each time. */
const Rows = memo(function Rows({
  rows,
  depth,
}: {
  rows: readonly TextRow[];
  depth: number;
}): ReactNode {
  // `setTextRows` gets the rows with their full colours; only the text that is drawn is reduced to
  // `depth`.
  return (
    <Box ref={element => setTextRows(element, rows)}>
      <LaidOutRows rows={rows.map(({ text }) => reduceColors(text, depth))} />
    </Box>
  );
});

interface ImageRoom {
  isPending: boolean;
  contentWidth: number;
  availableTerminalHeight: number | undefined;
}

/** Puts the pictures of diagrams in the place of their previews, as soon as they are drawn. */
function useDiagramImages(
  blocks: readonly DrawnBlock[],
  { isPending, contentWidth, availableTerminalHeight }: ImageRoom,
): ReadonlyArray<readonly TextRow[]> {
  const { stdout } = useStdout();
  const isPrinted = useIsUnmounted();
  const [version, countImage] = useReducer((count: number) => count + 1, 0);
  // As one string the sources are compared by value in the dependency lists below. An array built
  // here would be a new one at each drawing and would start the lookup and the effects again.
  const sources = isPending ? '' : JSON.stringify(blocks.flatMap(({ diagram }) => diagram ?? []));

  const images = useMemo(() => {
    // `version` says that there is another one.
    void version;
    const found = new Map<string, KittyImage>();
    for (const source of parseSources(sources)) {
      const image = findDiagramImage(source, { contentWidth, availableTerminalHeight });
      if (image?.kind === 'terminal-image' && image.placeholder) {
        found.set(source, { sequence: image.sequence, placeholder: image.placeholder });
      }
    }
    return found;
  }, [sources, contentWidth, availableTerminalHeight, version]);

  useEffect(() => {
    for (const source of parseSources(sources)) {
      // Each image that arrives changes `images` and runs this effect again. Those found are
      // skipped, but `renderDiagramImage` is called once more for each source that still has none.
      if (images.has(source)) continue;
      void renderDiagramImage(source, { contentWidth, availableTerminalHeight }).then(image => {
        if (image?.kind !== 'terminal-image' || !image.placeholder) return;
        // After the unmount a state update would draw nothing, so the image is reported instead of
        // counted.
        if (isPrinted.current) reportLateDrawing();
        else countImage();
      });
    }
  }, [sources, images, contentWidth, availableTerminalHeight, isPrinted]);

  useLayoutEffect(() => {
    // `images` is a new map whenever a further image is ready, so this is called again for the
    // earlier ones too.
    for (const image of images.values()) transmitImage(image, stdout);
  }, [images, stdout]);

  return blocks.map(({ rows, diagram }) => {
    const image = diagram === undefined ? undefined : images.get(diagram);
    if (!image) return rows;
    const { placeholder } = image;
    // An empty first row is kept in front of the image, so that the distance to the block before
    // stays the same when the preview goes.
    const gap = rows[0]?.text === '' ? [rows[0]] : [];
    return [
      ...gap,
      ...placeholder.lines.map(line => ({ text: colorize(line, placeholder.color) })),
    ];
  });
}

function parseSources(sources: string): readonly string[] {
  // Reverses the `JSON.stringify` in `useDiagramImages`. The result is `unknown` to the compiler,
  // hence the checks.
  const parsed: unknown = sources ? JSON.parse(sources) : [];
  return Array.isArray(parsed) ? parsed.filter(source => typeof source === 'string') : [];
}

interface ShownRows {
  /** How many rows are left out there. */
  above: number;
  shown: ReadonlyArray<readonly TextRow[]>;
  below: number;
}

/** One of the rows is left for telling how much stands above. */
function keepEnd(blocks: ReadonlyArray<readonly TextRow[]>, height: number | undefined): ShownRows {
  const total = countRows(blocks);
  if (height === undefined || total <= height) return { above: 0, shown: blocks, below: 0 };
  // Of 100 rows at a height of 10 the slice starts at 91: 9 rows are shown and 91 are reported
  // above. A height of 0 or 1 leaves no row of the text.
  const shown = blocks.flat().slice(total - Math.max(0, height - 1));
  return { above: total - shown.length, shown: shown.map(row => [row]), below: 0 };
}

function keepFrom(
  blocks: ReadonlyArray<readonly TextRow[]>,
  height: number | undefined,
  firstRow: number,
): ShownRows {
  const total = countRows(blocks);
  if (height === undefined || total <= height) return { above: 0, shown: blocks, below: 0 };
  // The window stays full at the end: of 100 rows at a height of 10, a `firstRow` of 95 or
  // `Infinity` becomes 90, and a negative one becomes 0.
  const above = Math.min(Math.max(0, firstRow), total - height);
  const shown = blocks.flat().slice(above, above + height);
  // The three parts add up to `total`, so the entry keeps its height in the list wherever the
  // window stands.
  return { above, shown: [shown], below: total - above - height };
}

function countRows(blocks: ReadonlyArray<readonly TextRow[]>): number {
  return blocks.reduce((sum, rows) => sum + rows.length, 0);
}
