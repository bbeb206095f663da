import { getMentionCore, MENTION_PATTERN } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { findSlashCommandTokens } from '../../slashCommands/model/matchSlashCommand.ts';
import type { SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import { cpLen, cpSlice } from '../../text/textWidth.ts';

export type HighlightType = 'default' | 'command' | 'file';

/** The tokens of a line follow each other without gaps. */
export interface HighlightToken {
  text: string;
  type: HighlightType;
}

/** `index` is the number of the line in the prompt, the first being 0. */
export function parseInputForHighlighting(
  text: string,
  index: number,
  slashCommands?: readonly SlashCommand[],
): HighlightToken[] {
  if (text === '') return [{ text: '', type: 'default' }];
  const validStarts =
    slashCommands &&
    new Set(
      findSlashCommandTokens(text, slashCommands)
        .filter(({ valid }) => valid)
        .map(({ start }) => start),
    );
  const tokens: HighlightToken[] = [];
  const pattern = new RegExp(HIGHLIGHT_PATTERN, 'g');
  let end = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const [found, firstCommand, laterCommand, mention] = match;
    // The comma behind a path belongs to the sentence.
    const shown = mention === undefined ? found : `@${getMentionCore(mention)}`;
    const isCommand = validStarts
      ? validStarts.has(match.index)
      : laterCommand !== undefined || index === 0;
    const type = (firstCommand ?? laterCommand) ? (isCommand ? 'command' : 'default') : 'file';
    if (match.index > end) tokens.push({ text: text.slice(end, match.index), type: 'default' });
    tokens.push({ text: shown, type });
    end = match.index + shown.length;
    pattern.lastIndex = end;
  }
  if (end < text.length) tokens.push({ text: text.slice(end), type: 'default' });
  return tokens;
}

/** A command at the start of a line, one behind other text, or a mention. */
const HIGHLIGHT_PATTERN = `^(/[\\w:-]+)(?!\\S)|(?<=\\s)(/[\\w:-]+)(?!\\S)|${MENTION_PATTERN}`;

/** What of a line's tokens stands between two columns; neighbours never have the same type. */
export function buildSegmentsForVisualSlice(
  tokens: readonly HighlightToken[],
  sliceStart: number,
  sliceEnd: number,
): HighlightToken[] {
  const segments: HighlightToken[] = [];
  let start = 0;
  for (const { text, type } of tokens) {
    const end = start + cpLen(text);
    const from = Math.max(start, sliceStart);
    const to = Math.min(end, sliceEnd);
    if (from < to) {
      const piece = cpSlice(text, from - start, to - start);
      const last = segments.at(-1);
      if (last?.type === type) last.text += piece;
      else segments.push({ text: piece, type });
    }
    start = end;
  }
  return segments;
}
