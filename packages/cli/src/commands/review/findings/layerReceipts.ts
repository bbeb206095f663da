/**
 * In a modelled system reviewers walk through fixed layers, and say so line by line. A line counts only
 * when somebody who reads the report sees it as prose: what stands in code or a quotation may come from
 * the change itself.
 */
import MarkdownIt, { type Token } from 'markdown-it';
import {
  LAYER_RECEIPT_LINE,
  type Layer,
  SHELL_MODEL_LAYERS,
  TRAILING_STITCH,
} from './layerTaxonomy.ts';

const DROPPED_INLINE = '\uFFFC';
const BIDI_CONTROL = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
const INVISIBLE_FORMAT = /[\u00ad\u180e\u200b-\u200d\u2060-\u2064\ufeff]/g;

/** The lines of prose as the report shows them, outside of quotations. */
export function* usedLines(finalText: string): Generator<string> {
  const text = finalText.replace(/\r\n?/g, '\n');
  let tokens: Token[];
  try {
    tokens = new MarkdownIt({ html: true }).parse(text, {});
  } catch {
    yield* text.split('\n');
    return;
  }
  let quoteDepth = 0;
  for (const token of tokens) {
    if (token.type === 'blockquote_open') quoteDepth++;
    else if (token.type === 'blockquote_close') quoteDepth--;
    else if (token.type === 'inline' && quoteDepth === 0) {
      yield* (token.children ?? []).map(renderProse).join('').split('\n');
    }
  }
}

function renderProse({ type, content }: Token): string {
  switch (type) {
    case 'text':
    case 'text_special':
      return content
        .replace(/\n/g, ' ')
        .replace(BIDI_CONTROL, DROPPED_INLINE)
        .replace(INVISIBLE_FORMAT, '');
    case 'softbreak':
    case 'hardbreak':
      return '\n';
    case 'html_inline':
      return /^<br(?:[\s/][^>]*)?>$/i.test(content) ? '\n' : DROPPED_INLINE;
    case 'code_inline':
    case 'image':
      return DROPPED_INLINE;
    default:
      return '';
  }
}

export interface LayerReceipt {
  id: string;
  /** What the reviewer says about it. */
  clause: string;
}

export function readLayerReceipts(
  finalText: string,
  taxonomy: readonly Layer[] = SHELL_MODEL_LAYERS,
): LayerReceipt[] {
  const bare = finalText.replace(/[*_~`[\]()]/g, '');
  if (!/layer|walked/i.test(bare) && !/&(?:#|[a-z])/i.test(finalText)) return [];
  return [...usedLines(finalText)].flatMap(line => {
    const [receipt = '', name = ''] = LAYER_RECEIPT_LINE.exec(line) ?? [];
    const clause = line.slice(receipt.length);
    const id = name.toLowerCase();
    if (TRAILING_STITCH.test(clause) || !taxonomy.some(layer => layer.id === id)) return [];
    return [{ id, clause: clause.replace(/^[\s—–:-]+/, '') }];
  });
}
