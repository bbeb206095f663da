import { type ReactNode, useLayoutEffect } from 'react';
import { colorize } from '../markdown/colorCarry.ts';
import { Box, Text, useStdout } from '../renderer/elements.ts';
import { transmitImage } from './imageTransmission.ts';
import type { RenderedTerminalImage } from './inlineImage.ts';

/** Draws a prepared picture; of one that is not available, the reason. */
export function TerminalImage({ image }: { image: RenderedTerminalImage }): ReactNode {
  const { stdout } = useStdout();
  useLayoutEffect(() => {
    if (image.kind === 'kitty') transmitImage(image, stdout);
  }, [image, stdout]);
  return (
    <Box flexDirection="column" flexShrink={0}>
      {readLines(image).map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the rows of a picture never change places.
        <Text key={index} wrap="truncate">
          {line || ' '}
        </Text>
      ))}
    </Box>
  );
}

function readLines(image: RenderedTerminalImage): readonly string[] {
  if (image.kind === 'unavailable') return [image.reason];
  if (image.kind === 'ansi') return image.lines;
  const { lines, color } = image.placeholder;
  return lines.map(line => colorize(line, color));
}
