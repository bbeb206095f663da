export interface MessagePart {
  text: string;
  isHtml: boolean;
}

export const TELEGRAM_MESSAGE_LIMIT = 4_096;

/** Each part is well-formed by itself, and begins with the prefix. */
export function splitAttributedTelegramHtml(
  html: string,
  prefix = '',
  sourceLabel = '',
): MessagePart[] {
  const limit = getContentLimit(prefix);
  const pieces = cutHtml(html, limit);
  if (pieces) {
    return pieces.filter(hasText).map(piece => ({ text: prefix + piece, isHtml: true }));
  }
  return splitAttributedTelegramText(stripTags(html), sourceLabel).map(text => ({
    text,
    isHtml: false,
  }));
}

export function splitAttributedTelegramText(text: string, sourceLabel = ''): string[] {
  const prefix = sourceLabel && `${sourceLabel} `;
  const limit = getContentLimit(prefix);
  const parts: string[] = [];
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + limit, text.length);
    if (end < text.length && isInsideCharacter(text, end)) end--;
    parts.push(prefix + text.slice(start, end));
    start = end;
  }
  return parts;
}

/** Entities stay as they are. */
export function stripTags(html: string): string {
  return html.replace(/<[^<>]*>/g, '');
}

function getContentLimit(prefix: string): number {
  const limit = TELEGRAM_MESSAGE_LIMIT - prefix.length;
  if (limit <= 0) throw new Error('Telegram source label exceeds the message limit.');
  return limit;
}

function hasText(html: string): boolean {
  return stripTags(html).trim() !== '';
}

function isInsideCharacter(text: string, index: number): boolean {
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(index - 1, index + 1));
}

/**
 * Cuts behind a line where one ends in the second half of a piece, else behind a word. What is open there is
 * closed, and opened again in the next piece. Nothing when the tags alone leave no room.
 */
function cutHtml(html: string, limit: number): string[] | undefined {
  const pieces: string[] = [];
  let piece = new Piece([]);
  for (const token of html.match(HTML_TOKENS) ?? []) {
    if (piece.lengthWith(token) > limit) {
      const [done, next] = piece.cut(limit);
      pieces.push(done);
      piece = next;
      if (piece.lengthWith(token) > limit) {
        // The place to cut was not far enough, or a word is longer than a message.
        const [again, empty] = piece.cut(limit, { isHard: true });
        if (hasText(again)) pieces.push(again);
        piece = empty;
        if (piece.lengthWith(token) > limit) return undefined;
      }
    }
    piece.add(token);
  }
  return [...pieces, piece.close()];
}

/** Tags, entities, ends of lines, blanks, and words in bits that can always be placed. */
const HTML_TOKENS = /<[^<>]*>|&#?\w+;|\n|[^\S\n]|[^<&\s]{1,64}|[<&]/gu;

interface OpenTag {
  name: string;
  text: string;
}

class Piece {
  private text: string;
  private tags: readonly OpenTag[];
  private lineEnd: Cut | undefined;
  private wordEnd: Cut | undefined;

  constructor(tags: readonly OpenTag[], text = '') {
    this.tags = tags;
    this.text = tags.map(tag => tag.text).join('') + text;
  }

  lengthWith(token: string): number {
    return this.text.length + token.length + closeTags(changeTags(this.tags, token)).length;
  }

  add(token: string): void {
    this.text += token;
    this.tags = changeTags(this.tags, token);
    const cut = { index: this.text.length, tags: this.tags };
    if (token === '\n') this.lineEnd = cut;
    else if (/^\s$/.test(token)) this.wordEnd = cut;
  }

  close(): string {
    return this.text + closeTags(this.tags);
  }

  cut(limit: number, { isHard = false } = {}): [string, Piece] {
    const end = { index: this.text.length, tags: this.tags };
    const isFar = (cut: Cut | undefined) => cut !== undefined && cut.index > limit / 2;
    const soft = [this.lineEnd, this.wordEnd].find(isFar);
    const { index, tags } = (isHard ? undefined : soft) ?? end;
    const rest = new Piece(tags, this.text.slice(index));
    rest.tags = this.tags;
    return [this.text.slice(0, index) + closeTags(tags), rest];
  }
}

interface Cut {
  index: number;
  tags: readonly OpenTag[];
}

function changeTags(tags: readonly OpenTag[], token: string): readonly OpenTag[] {
  const [, slash, name] = /^<(\/?)([a-z]+)/.exec(token) ?? [];
  if (name === undefined) return tags;
  return slash ? tags.slice(0, -1) : [...tags, { name, text: token }];
}

function closeTags(tags: readonly OpenTag[]): string {
  return tags
    .map(({ name }) => `</${name}>`)
    .reverse()
    .join('');
}
