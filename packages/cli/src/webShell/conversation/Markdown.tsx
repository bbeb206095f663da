/*
 * Splits a text into pieces and draws each on its own, so that a growing answer need not be drawn
 * again from its start.
 */
import { useMemo } from 'preact/hooks';
import { drawMarkdown } from '../../richText/drawMarkdown.ts';
import { keep } from '../parts/keep.ts';
import { CodeBlock } from './CodeBlock.tsx';
import { CODE_TAG, drawNodes } from './drawNodes.tsx';
import { splitMarkdown } from './markdownPieces.ts';

export function Markdown({ text }: { text: string }) {
  const pieces = useMemo(() => splitMarkdown(text), [text]);
  return (
    <div class="answer">
      {pieces.map((piece, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces are only added at the end.
        <Piece key={index} text={piece} />
      ))}
    </div>
  );
}

/**
 * The callback turns code into a node with CODE_TAG and its language in lang. CodeBlock goes along
 * to drawNodes, so that code becomes a component.
 */
const Piece = keep(({ text }: { text: string }) => (
  <>
    {drawNodes(
      drawMarkdown(text, (code, lang) => ({
        tag: CODE_TAG,
        attributes: { lang },
        children: [code],
      })),
      CodeBlock,
    )}
  </>
));
