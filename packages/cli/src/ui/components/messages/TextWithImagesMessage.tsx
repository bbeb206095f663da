/*
 * Lays out a message as Markdown text, its pictures below, and a line that counts the pictures
 * left out. Everything is indented by the width of the prefix, which is measured here but not
 * drawn. Where the height is limited, shareHeight gives each picture an equal part of it.
 */
import { Box, Text } from 'ink';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { stringWidth } from '../../../text/textWidth.ts';
import { MarkdownDisplay } from '../../markdown/MarkdownDisplay.tsx';
import type { SourceBlockCounts } from '../../markdown/sourceBlocks.ts';
import { type ImageHost, type ImageRecord, TerminalImageMessage } from './TerminalImageMessage.tsx';

interface TextWithImagesMessageProps {
  text: string;
  images?: readonly ImageRecord[];
  omittedImageCount?: number;
  isPending?: boolean;
  availableTerminalHeight?: number;
  contentWidth: number;
  /** The sign before the entry, which everything below is indented by. */
  basePrefix: string;
  textColor?: string;
  sourceCopyIndexOffsets?: SourceBlockCounts;
  config: ImageHost;
}

export function TextWithImagesMessage({
  text,
  images = [],
  omittedImageCount = 0,
  isPending = false,
  availableTerminalHeight,
  contentWidth,
  basePrefix,
  textColor,
  sourceCopyIndexOffsets,
  config,
}: TextWithImagesMessageProps): ReactNode {
  // Measured in terminal cells, not in characters. A prefix of two cells leaves 78 of 80 columns
  // for the text and the pictures.
  const indent = stringWidth(basePrefix);
  const width = Math.max(1, contentWidth - indent);
  const imageHeight = shareHeight(availableTerminalHeight, images.length, text !== '');
  // The path of a picture is its key, so one message should not hold the same file twice.
  return (
    <Box flexDirection="column" paddingLeft={indent}>
      {text && (
        <MarkdownDisplay
          text={text}
          isPending={isPending}
          contentWidth={width}
          {...(availableTerminalHeight !== undefined && { availableTerminalHeight })}
          {...(textColor && { textColor })}
          {...(sourceCopyIndexOffsets && { sourceCopyIndexOffsets })}
        />
      )}
      {images.map(image => (
        <TerminalImageMessage
          key={image.filePath}
          image={image}
          config={config}
          contentWidth={width}
          {...(imageHeight !== undefined && { availableHeight: imageHeight })}
        />
      ))}
      {omittedImageCount > 0 && (
        <Text dimColor>
          {t('{{count}} more pictures are not shown.', { count: String(omittedImageCount) })}
        </Text>
      )}
    </Box>
  );
}

/** The same for each picture; the text counts as one more. */
export function shareHeight(
  height: number | undefined,
  imageCount: number,
  hasText: boolean,
): number | undefined {
  // No limit stays no limit. Returning early without pictures also keeps the division below from
  // dividing by 0 when there is no text either.
  if (height === undefined || imageCount === 0) return height;
  // 24 rows for two pictures and a text give 8 to each picture, without the text 12. The result is
  // rounded down but does not reach 0: 2 rows for five pictures still give 1.
  return Math.max(1, Math.floor(height / (imageCount + (hasText ? 1 : 0))));
}
