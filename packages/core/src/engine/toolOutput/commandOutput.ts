/** What the model gets to see of the output of a command. */
import path from 'node:path';
import { hideBegunKeys } from '../../secrets/usedKeys.ts';
import type { ShellExecutionResult } from '../../shell/execution/executionTypes.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { formatMemoryUsage } from '../../utils/text/formatters.ts';
import { countLineFeeds } from '../../utils/text/largeText.ts';
import { allocateTextBudget } from '../scheduler/responseBudget.ts';
import { quoteFailures } from './failures.ts';
import { createOutputFileName } from './outputFileName.ts';
import { type BriefText, leaveOutRoutineLines } from './routineLines.ts';
import {
  reportTruncation,
  saveShortened,
  shortenOutput,
  type TruncationConfig,
  type TruncationResult,
} from './truncation.ts';

/**
 * Of long output a short beginning stays and a longer end, and standard error has its own: a summary
 * at the end of one stream is not pushed out by the other.
 */
export async function truncateCommandOutput(
  config: TruncationConfig,
  result: ShellExecutionResult,
  room: number,
  promptId: string,
): Promise<TruncationResult> {
  const output = hideBegunKeys(result.output);
  const overflow = result.overflow && {
    ...result.overflow,
    beginning: hideBegunKeys(result.overflow.beginning),
    end: hideBegunKeys(result.overflow.end),
  };
  const printed = result.overflow?.beginning ?? result.output;
  const { errorStart = printed.length } = result;
  // Before anything is cut or saved: half a key would not be found any more.
  const ownStreams = [printed.slice(0, errorStart), printed.slice(errorStart)].map(hideBegunKeys);
  const text = ownStreams.join('');
  const streams = ownStreams.map(keepLastStates);
  const plain = streams.join('');
  const threshold = Math.min(config.getTruncateToolOutputThreshold(), room);
  const lines = config.getTruncateToolOutputLines();
  if (threshold <= 0 || lines <= 0) return { content: overflow ? output : plain };
  const isShort = !overflow && plain.length <= threshold && countLines(plain) <= lines;
  const brief = streams.map(leaveOutRoutineLines);
  const briefChars = brief.reduce((sum, stream) => sum + stream.text.length, 0);
  if (isShort && plain.length - briefChars < MIN_SAVED_CHARS) return { content: plain };

  const shownChars = isShort ? threshold : Math.floor(threshold * SHOWN_SHARE);
  const beginningChars = Math.floor(shownChars / 5);
  const allowances = allocateTextBudget(
    brief.map(stream => stream.text.length),
    shownChars,
  );
  const shown = overflow
    ? [
        shortenOutput(overflow.beginning, beginningChars, lines, 'head'),
        `[... the last lines of all ${formatMemoryUsage(overflow.totalBytes)}: ...]`,
        shortenOutput(
          leaveOutRoutineLines(overflow.end).text,
          shownChars - beginningChars,
          lines,
          'tail',
        ).replace(LEFT_OUT, ''),
      ]
    : brief.map((stream, index) => {
        const linesBefore = index === 0 ? 0 : countLineFeeds(streams[0] ?? '');
        return shortenStream(stream, allowances[index] ?? 0, lines, linesBefore).replace(/\n$/, '');
      });
  const shortened = await saveShortened(
    overflow ? output : text,
    path.join(config.getStorage().getProjectTempDir(), createOutputFileName(ToolNames.SHELL)),
    shown.filter(Boolean).join('\n'),
    overflow && `The first ${formatMemoryUsage(overflow.keptBytes)} of the output are`,
  );
  reportTruncation(config, ToolNames.SHELL, text, shortened, { threshold, lines }, promptId);
  return shortened;
}

/** What failed is shown wherever it stands. Only then the ends are shorter. */
function shortenStream(
  { text, lineNumbers }: BriefText,
  maxChars: number,
  maxLines: number,
  linesBefore: number,
): string {
  const quotedChars = Math.floor(maxChars / 3);
  let hasFailures = false;
  const quote = (missing: string, firstLine: number) => {
    const numberOf = (index: number) => linesBefore + (lineNumbers[firstLine - 1 + index] ?? 0);
    const failures = quoteFailures(missing, numberOf, quotedChars);
    hasFailures = failures !== '';
    return failures;
  };
  if (text.length <= maxChars && countLines(text) <= maxLines) return text;
  const shown = shortenOutput(text, maxChars - quotedChars, maxLines, 'both', quote);
  return hasFailures ? shown : shortenOutput(text, maxChars, maxLines);
}

/** A progress bar writes its line again and again. Only the last state counts. */
function keepLastStates(text: string): string {
  if (!text.includes('\r')) return text;
  const keepLast = (line: string) => {
    const states = line.split('\r').filter(state => state.trim());
    const last = states.at(-1) ?? '';
    const count = states.length - 1;
    return count > 0 ? `[... ${count} earlier states of this line ...] ${last}` : last;
  };
  return text.split('\n').map(keepLast).join('\n');
}

function countLines(text: string): number {
  return text.replace(/\n$/, '').split('\n').length;
}

/** The line before says already that the beginning of the end is missing. */
const LEFT_OUT = /^\[\.{3} \d+ lines with \d+ characters left out \.{3}\]\n/;
/** Who gets only a part is better off with less of it: the rest is in the file. */
const SHOWN_SHARE = 2 / 3;
/** Below that, the whole output is worth more than the room that a shorter one leaves. */
const MIN_SAVED_CHARS = 2_000;
