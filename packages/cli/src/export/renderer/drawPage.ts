/*
 * Yields the parts of an exported page one after another: header, a note of what was cut, a list
 * of prompts, the turns and the footer. The blocks are grouped into turns before the first part
 * appears, but most of the drawing inside a turn waits until its children are read. Folded work
 * holds items of its own, which go through drawItem again. The list of prompts and the prompts
 * themselves get their anchor from the same function, which is what makes the links meet their
 * targets.
 */
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { drawPatch } from '../../richText/drawPatch.ts';
import {
  element,
  fold,
  lazyElement,
  type PageElement,
  type PageNode,
} from '../../richText/pageNode.ts';
import type { ExportBlock, ExportDocument } from '../document/documentTypes.ts';
import { describeLosses } from '../view/losses.ts';
import { collectSourceBlockIds, groupTurns, type TurnItem } from '../view/turnItems.ts';
import { drawBlock, firstLine } from './drawBlocks.ts';

/** Fewer are found without a list. */
const MIN_LISTED_PROMPTS = 4;

export function* drawPage(document: ExportDocument): Generator<PageNode> {
  const items = groupTurns(document.blocks);
  yield drawHeader(document);
  const { diagnostics, metadata } = document;
  if (metadata.truncated) {
    const losses = describeLosses(diagnostics);
    yield element('div.gap', `This session was too much for one page. Left out: ${losses}.`);
  }
  const prompts = items.filter(isPrompt);
  if (prompts.length >= MIN_LISTED_PROMPTS) yield drawContents(prompts);
  for (const item of items) yield drawItem(item);
  yield drawFooter(document);
}

function drawHeader({ metadata }: ExportDocument): PageElement {
  const { repository = 'Session', branch, model, startedAt, filesWritten = 0 } = metadata;
  const { totalTokens, linesAdded = 0, linesRemoved = 0 } = metadata;
  // Missing facts come out as undefined, false or 0, and the filter keeps only strings that are
  // not empty. A session with no files written therefore says nothing about changed lines.
  const facts = [
    startedAt && formatTime(Date.parse(startedAt)),
    branch,
    model,
    filesWritten > 0 && `${count(filesWritten, 'file')} changed, +${linesAdded} −${linesRemoved}`,
    totalTokens && `${totalTokens.toLocaleString()} tokens`,
  ].filter(fact => typeof fact === 'string' && fact !== '');
  return element(
    'header',
    element('h1', repository),
    element('p', ...facts.map(fact => element('span', String(fact)))),
  );
}

function drawFooter({ metadata, diagnostics }: ExportDocument): PageElement {
  const date = formatTime(Date.parse(metadata.exportedAt));
  // A complete session has no losses to tell, and a truncated one has told them at the top. Only
  // the remaining case names them here.
  const isTold = metadata.complete || metadata.truncated;
  const losses = isTold ? '' : ` Left out: ${describeLosses(diagnostics)}.`;
  return element('footer', `Exported ${date}.${losses}`);
}

function isPrompt(item: TurnItem): boolean {
  return item.type === 'message' && item.message.role === 'user';
}

function drawContents(prompts: readonly TurnItem[]): PageElement {
  const list = lazyElement('ol', mapLazily(prompts.slice(0, VISIBLE_ROWS), drawLink));
  // The page script builds late children after all the rest. With 50 prompts, 20 are listed at
  // once and 30 follow when the turns and the footer stand.
  list.lateChildren = mapLazily(prompts.slice(VISIBLE_ROWS), drawLink);
  return element('nav', list);
}

function drawLink(prompt: TurnItem): PageElement {
  // A prompt that doesn't begin with text has no title, and neither has a blank one; both are
  // listed as "Picture".
  const link = element('a', firstLine(getTitle(prompt)).slice(0, MAX_TITLE_LENGTH) || 'Picture');
  link.attributes['href'] = `#${getAnchor(prompt)}`;
  return element('li', link);
}

/** They fill the box, which scrolls. Thousands would keep the first prompt waiting. */
const VISIBLE_ROWS = 20;

const MAX_TITLE_LENGTH = 120;

function getTitle(item: TurnItem): string {
  const [first] = 'message' in item ? item.message.blocks : [];
  return first && 'text' in first ? first.text : '';
}

function getAnchor(item: TurnItem): string {
  // A turn can come from several blocks, and the first id stands for it: "a,b" gives "block-a".
  // The address of the page may name this, so a change breaks links to a prompt.
  return `block-${collectSourceBlockIds(item)?.split(',', 1)[0]}`;
}

function drawItem(item: TurnItem): PageElement {
  const drawn = drawContent(item);
  const blocks = collectSourceBlockIds(item);
  if (blocks !== undefined) drawn.attributes['data-blocks'] = blocks;
  // Only prompts get an id, since the contents link to nothing else.
  if (isPrompt(item)) drawn.attributes['id'] = getAnchor(item);
  return drawn;
}

function drawContent(item: TurnItem): PageElement {
  switch (item.type) {
    case 'message':
      return drawMessage(item.message.role, item.message.blocks);
    case 'parallel_agents':
      return lazyElement('section.steps.agents', mapLazily(item.message.blocks, drawBlock));
    case 'turn_collapse': {
      const { steps, failed, duration } = item.work;
      // The number of steps is always told, failures only if there are some, and a duration only
      // from 1000 on.
      const facts = [
        count(steps, 'step'),
        ...(failed > 0 ? [`${failed} failed`] : []),
        ...(duration >= 1000 ? [formatDuration(duration, { hideTrailingZeros: true })] : []),
      ];
      // The items are handed over as a generator, so they are drawn when the fold is built and not
      // when it is made.
      return fold('work', [facts.join(' · ')], mapLazily(item.items, drawItem));
    }
    case 'turn_outputs': {
      const files = item.files.map(({ path, patches, added, removed }) =>
        fold(
          'row.file',
          [
            element('span.title', element('b', path)),
            element('span.mark', element('ins', `+${added}`), ' ', element('del', `−${removed}`)),
          ],
          patches.map(patch => element('pre.diff', ...drawPatch(patch))),
        ),
      );
      return element('section.steps.outputs', ...files);
    }
  }
}

function drawMessage(role: string, blocks: readonly ExportBlock[]): PageElement {
  const isRows = role === 'tool_group' || role === 'thinking';
  // The time of a prompt is that of its first block. It goes into the title attribute, which
  // browsers show on hovering.
  const time = role === 'user' ? blocks[0]?.time : undefined;
  const message = lazyElement(`section.${isRows ? 'steps' : role}`, mapLazily(blocks, drawBlock));
  if (time !== undefined) message.attributes['title'] = formatTime(time);
  return message;
}

/**
 * Draws each value only when it is asked for. The result can be gone through once; a second reader
 * would find it empty.
 */
function* mapLazily<Value>(
  values: readonly Value[],
  draw: (value: Value) => PageNode,
): Generator<PageNode> {
  for (const value of values) yield draw(value);
}

function count(amount: number, thing: string): string {
  return `${amount} ${thing}${amount === 1 ? '' : 's'}`;
}

function formatTime(time: number): string {
  // Without a fixed locale or zone, the same moment reads differently for readers in different
  // places.
  return new Date(time).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}
