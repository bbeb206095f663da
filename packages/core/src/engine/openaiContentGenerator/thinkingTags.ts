import type { Part } from '../content/contentTypes.ts';

export interface ThinkingParser {
  /** Answer and thought parts of the next fragment. `final`: nothing follows. */
  parse(fragment: string, final: boolean): Part[];
}

/**
 * For servers that don't take the thinking out of the answer, although no setting says so: an answer may
 * begin with it. Every later tag is a part of the answer, which may explain such tags.
 */
export class OpeningThoughtParser implements ThinkingParser {
  private state: 'start' | 'thought' | 'gap' | 'answer' = 'start';
  private held = '';

  parse(fragment: string, final: boolean): Part[] {
    if (this.state === 'answer') return toAnswer(fragment);
    const text = this.held + fragment;
    this.held = '';
    if (this.state === 'thought') return this.think(text, final);
    if (this.state === 'gap') return this.begin(text.trimStart());
    if (!final && canBeStandaloneThinkingTagPrefix(text)) {
      this.held = text;
      return [];
    }
    const [tag] = OPENING_TAG.exec(text) ?? [];
    if (tag === undefined) return this.begin(text);
    this.state = 'thought';
    return this.think(text.slice(tag.length), final);
  }

  private think(text: string, final: boolean): Part[] {
    const tag = CLOSING_TAG.exec(text);
    const end = tag?.index ?? (final ? text.length : findPossibleTag(text));
    const thought = text.slice(0, end);
    const parts = thought ? [{ text: thought, thought: true }] : [];
    if (!tag) {
      this.held = text.slice(end);
      return parts;
    }
    this.state = 'gap';
    return [...parts, ...this.begin(text.slice(end + tag[0].length).trimStart())];
  }

  private begin(text: string): Part[] {
    if (text) this.state = 'answer';
    return toAnswer(text);
  }
}

const OPENING_TAG = /^\s*<think(?:ing)?\s*>\s*/i;
const CLOSING_TAG = /<\/think(?:ing)?\s*>/i;

function toAnswer(text: string): Part[] {
  return text ? [{ text }] : [];
}

/** Some models write their thinking into the answer, between `<think>` tags. */
export class TaggedThinkingParser implements ThinkingParser {
  private isThinking = false;
  /** The line feeds around a tag belong to neither side. */
  private isAfterTag = false;
  /** The end of the last fragment, which may still turn into a tag. */
  private held = '';

  parse(fragment: string, final: boolean): Part[] {
    let text = this.held + fragment;
    this.held = '';
    if (!final) {
      const start = findPossibleTag(text);
      this.held = text.slice(start);
      text = text.slice(0, start);
    }
    const parts: Part[] = [];
    let position = 0;
    for (const tag of text.matchAll(THINKING_TAG)) {
      this.add(parts, text.slice(position, tag.index));
      position = tag.index + tag[0].length;
      this.isThinking = !tag[0].startsWith('</');
      this.isAfterTag = true;
    }
    this.add(parts, text.slice(position));
    return parts;
  }

  private add(parts: Part[], piece: string): void {
    const text = this.isAfterTag ? piece.trimStart() : piece;
    if (text === '') return;
    this.isAfterTag = false;
    parts.push(this.isThinking ? { text, thought: true } : { text });
  }
}

/** Whether a fragment may still become a thinking tag, with nothing else beside it. */
export function canBeStandaloneThinkingTagPrefix(text: string): boolean {
  const candidate = text.trimStart().toLowerCase();
  if (candidate === '') return true;
  return TAG_BEGINNINGS.some(
    tag =>
      tag.startsWith(candidate) ||
      (candidate.startsWith(tag) && /^\s*(?:>\s*)?$/.test(candidate.slice(tag.length))),
  );
}

const TAG_BEGINNINGS = ['<think', '<thinking', '</think', '</thinking'];
const THINKING_TAG = /<\/?think(?:ing)?\s*>/gi;

function findPossibleTag(text: string): number {
  const start = text.lastIndexOf('<');
  const isOpen = start !== -1 && !text.includes('>', start);
  return isOpen && canBeStandaloneThinkingTagPrefix(text.slice(start)) ? start : text.length;
}
