/** Texts of the page. All of these run inside of it, as those of `measures.ts` do. */
import { isTransparent, rgbToHex, toRgb } from './measures.ts';
import type { PageElement, PageNode, PageStyle, PageWindow } from './pageTypes.ts';
import type { ListItem, TextBoxStyle, TextRun } from './slideTypes.ts';

declare const window: PageWindow;

/** What the elements around a text add to it. Their own styles don't tell. */
interface Surroundings {
  underline: boolean;
  strike: boolean;
  highlight: string | null;
  link: string | null;
  script: 'sub' | 'super' | null;
}

/** The text of an element in pieces of one look each, without lists inside of it. */
export function readRuns(block: PageElement): TextRun[] {
  // The functions below share this list and look at its last run to decide about blanks and
  // breaks, so nodes must be added in reading order.
  const runs: TextRun[] = [];

  const addText = (text: string, style: PageStyle, around: Surroundings) => {
    const keepsBreaks = /^(?:pre|break-spaces)/.test(style['whiteSpace'] ?? '');
    // Where newlines count, each line becomes a piece; otherwise blanks shrink to one, as the
    // browser shows them. A non-breaking space isn't among the characters listed and stays.
    const lines = keepsBreaks ? text.split('\n') : [text.replace(/[ \t\r\n\f]+/g, ' ')];
    for (const [index, line] of lines.entries()) {
      const isLineStart = runs.length === 0 || runs.at(-1)?.breakLine;
      // A blank at the start of a line or after another blank isn't shown. Of "Hello " and "
      // world" the second becomes "world", also across two elements.
      const joinsBlank = isLineStart || runs.at(-1)?.text.endsWith(' ');
      const shown = !keepsBreaks && joinsBlank ? line.replace(/^ /, '') : line;
      const breakLine = index < lines.length - 1;
      // An empty piece is kept only if it ends a line, as a blank line in preformatted text does.
      if (shown === '' && !breakLine) continue;
      // 96 pixels and 72 points make an inch, hence the factor 0.75: 16px becomes 12 points. A
      // letterSpacing of normal is no number and counts as 0.
      runs.push({
        text: changeCase(shown, style),
        bold: Number(style['fontWeight']) >= 600,
        italic: style['fontStyle'] !== 'normal',
        color: rgbToHex(toRgb(style['color'] ?? '')),
        fontSize: Number.parseFloat(style['fontSize'] ?? '') * 0.75,
        charSpacing: (Number.parseFloat(style['letterSpacing'] ?? '') || 0) * 0.75,
        fontFace:
          (style['fontFamily'] ?? '')
            .split(',')[0]
            ?.replace(/["'&<>]/g, '')
            .trim() ?? '',
        breakLine,
        ...around,
      });
    }
  };

  // Marks the last run rather than adding one, so two blocks in a row share one break and a block
  // at the very start gets none before it.
  const endLine = () => {
    const last = runs.at(-1);
    if (last) last.breakLine = true;
  };

  const visit = (element: PageElement, outer: Surroundings) => {
    const style = window.getComputedStyle(element);
    const decoration = style['textDecorationLine'] ?? '';
    const background = toRgb(style['backgroundColor'] ?? 'transparent');
    // The block's own background is no highlight; for a paragraph, readBoxShapes has made a shape
    // of it.
    const hasHighlight = element !== block && !isTransparent(background);
    const around = {
      underline: outer.underline || decoration.includes('underline'),
      strike: outer.strike || decoration.includes('line-through'),
      highlight: hasHighlight ? rgbToHex(background) : outer.highlight,
      link: element.tagName === 'A' ? element.getAttribute('href') : outer.link,
      script: (/^(?:sub|super)$/.exec(style['verticalAlign'] ?? '')?.[0] ??
        outer.script) as Surroundings['script'],
    };
    for (const node of element.childNodes) {
      if (node.nodeType === 3) addText(node.textContent, style, around);
      if (!isElement(node) || /^(?:UL|OL|SCRIPT|STYLE)$/.test(node.tagName)) continue;
      // With a, two breaks and b, the first break marks a, and the second adds a zero-width space
      // that ends a line of its own. The trimming and the filter at the end leave that character
      // alone.
      if (node.tagName === 'BR') {
        // The second of two leaves an empty line.
        if (runs.at(-1)?.breakLine !== false) addText('\u200b', style, around);
        endLine();
      } else {
        const { display = '' } = window.getComputedStyle(node);
        if (display === 'none') continue;
        // Also a `<span>` may be shown as a block, which has lines of its own.
        const isBlock = /^(?:block|table)$/.test(display) && node.textContent.trim() !== '';
        if (isBlock) endLine();
        visit(node, around);
        if (isBlock) endLine();
      }
    }
  };
  visit(block, { underline: false, strike: false, highlight: null, link: null, script: null });

  // No line follows the last run, so it must not announce one, and a blank at the end of the block
  // isn't shown.
  const last = runs.at(-1);
  if (last) {
    last.text = last.text.trimEnd();
    last.breakLine = false;
  }
  return runs.filter(({ text, breakLine }) => text !== '' || breakLine);
}

export function changeCase(text: string, style: PageStyle): string {
  if (style['textTransform'] === 'uppercase') return text.toUpperCase();
  if (style['textTransform'] === 'lowercase') return text.toLowerCase();
  return style['textTransform'] === 'capitalize'
    ? text.replace(/(^|\s)\p{L}/gu, letter => letter.toUpperCase())
    : text;
}

/** The entries of a list and of the lists in it, in the order in which they stand there. */
export function readListItems(list: PageElement, level = 0): ListItem[] {
  const indent = Number.parseFloat(window.getComputedStyle(list)['paddingLeft'] ?? '') * 0.75;
  return [...list.childNodes].filter(isElement).flatMap(item => {
    // A list may also stand directly in a list, without an entry around it.
    if (/^(?:UL|OL)$/.test(item.tagName)) return readListItems(item, level + 1);
    const runs = readRuns(item);
    const style = window.getComputedStyle(item);
    const kind = style['listStyleType'] ?? '';
    const isNumbered = /decimal|alpha|latin|roman/.test(kind);
    const marker = kind === 'none' ? 'none' : isNumbered ? 'number' : 'bullet';
    const text = runs.map(run => run.text).join('');
    // Where two margins meet, the page shows the larger one only.
    const margins = [style['marginTop'], style['marginBottom']];
    const spaceAfter =
      Math.max(...margins.map(margin => Number.parseFloat(margin ?? '') || 0)) * 0.75;
    // An entry that holds nothing but another list gives no bullet of its own, yet the inner
    // entries still follow.
    const own: ListItem[] = text ? [{ text, runs, level, marker, indent, spaceAfter }] : [];
    const inner = [...item.childNodes]
      .filter(isElement)
      .filter(child => /^(?:UL|OL)$/.test(child.tagName));
    return [...own, ...inner.flatMap(child => readListItems(child, level + 1))];
  });
}

export function readTextBoxStyle(element: PageElement): TextBoxStyle {
  const style = window.getComputedStyle(element);
  const toPoints = (name: string) => (Number.parseFloat(style[name] ?? '') || 0) * 0.75;
  const fontSize = toPoints('fontSize');
  // A lineHeight of normal isn't a number, so it ends up as null.
  const lineSpacing = toPoints('lineHeight') || null;
  // The border counts as margin because the element's position is that of its outer box, and the
  // text begins inside of both.
  const margin = ['Top', 'Right', 'Bottom', 'Left'].map(
    side => toPoints(`padding${side}`) + toPoints(`border${side}Width`),
  ) as TextBoxStyle['margin'];
  // offsetHeight includes padding and border, which are taken off. At 20 points without a set
  // spacing the limit below is 20 * 1.3 * 1.6 = 41.6: one line of about 26 passes, two of 52
  // don't.
  const height = element.offsetHeight * 0.75 - margin[0] - margin[2];
  const align = style['textAlign'] ?? '';
  const isRightToLeft = style['direction'] === 'rtl';
  return {
    fontSize,
    align: /^(?:center|right|justify)$/.test(align)
      ? (align as TextBoxStyle['align'])
      : (align === 'end') !== isRightToLeft
        ? 'right'
        : 'left',
    lineSpacing,
    margin,
    isOneLine: height < (lineSpacing ?? fontSize * 1.3) * 1.6,
  };
}

export function isElement(node: PageNode): node is PageElement {
  return node.nodeType === 1;
}
