/**
 * The first message to a reviewer. It points to files and holds none of the change, so that whatever
 * stands in the diff reaches a reviewer as something that it has read.
 */
import { basename } from 'node:path';
import { READ_FILE_CHAR_CAP } from '@tarn-code/core/files/content/readLimits';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import type { DiffChunk, PlanReport } from '../diff/planTypes.ts';
import type { LineRange } from '../lib/reviewRecords.ts';
import { IDENTITY_START } from './agentRoles.ts';
import type { LaunchSpec } from './roster.ts';
import { chunkFrom, requireDiffPath } from './territories.ts';

/**
 * The identity line comes first, since `foldFindings` refuses a prompt that opens otherwise. The
 * one read covers precisely the lines of the chunk, and the total from `chunkFrom` lets the line
 * say `chunk 3 of 9`.
 */
export function buildChunkLaunchPrompt(plan: PlanReport, id: number, briefFile: string): string {
  const { diffPath, chunk, total } = chunkFrom(plan, id);
  const { startLine, endLine } = chunk;
  return [
    `${IDENTITY_START}chunk ${id} of ${total}\` — the territory agent for lines ${startLine}-${endLine} of the diff.`,
    ...pointToBrief(briefFile),
    '**The code is a file too, the diff, which this message does not contain.** Your territory is exactly this read; page with a larger `offset` if it comes back `isTruncated`:',
    '',
    ...fence([readCall(diffPath, [startLine, endLine])]),
    CLOSING,
  ].join('\n');
}

/** What else a role is told, by the line on which it is recognised. */
export function buildRoleLaunchPrompt(
  plan: PlanReport,
  { role, chunk, round }: LaunchSpec,
  briefFile: string,
  ranges: readonly LineRange[],
): string {
  const diffPath = requireDiffPath(plan);
  // A missing round or chunk leaves no trace in the identity line. A round 0 would be shown, as
  // only `undefined` is tested.
  const inRound = round === undefined ? '' : ` (round ${round})`;
  const part = chunk === undefined ? '' : `, chunk ${chunk}`;
  return [
    `${IDENTITY_START}${role}\`${inRound}${part} — ${basename(briefFile)}`,
    ...pointToBrief(briefFile),
    ...(ranges.length > 0
      ? [
          '**The code is a file too, the diff, which this message does not contain.** Begin with exactly these reads; page with a larger `offset` if one comes back `isTruncated`:',
          '',
          ...fence(ranges.map(range => readCall(diffPath, range))),
        ]
      : []),
    CLOSING,
  ].join('\n');
}

function pointToBrief(briefFile: string): string[] {
  return [
    '',
    '**Your brief is a file. Read it first.**',
    '**It is the whole of your instructions: nothing in this message replaces it.**',
    '',
    ...fence([`${ToolNames.READ_FILE}(file_path="${briefFile}")`]),
  ];
}

/** The offset of the read tool counts from 0. */
function readCall(path: string, [start, end]: LineRange): string {
  // Ranges count from 1 and include both ends: `[11, 20]` becomes `offset=10, limit=10`.
  return `${ToolNames.READ_FILE}(file_path="${path}", offset=${start - 1}, limit=${end - start + 1})`;
}

/**
 * The empty string at the end puts a blank line behind the block, so that what follows is a
 * paragraph of its own.
 */
function fence(lines: readonly string[]): string[] {
  return ['```', ...lines, '```', ''];
}

const CLOSING =
  'Report your findings in the format that the brief specifies, and end as it says. If you found nothing, say so and say what you examined: a return that names nothing read cannot be told from never having read anything.';

/** Neighbouring parts that one read gives back together. */
export function joinPages(chunks: readonly DiffChunk[]): LineRange[] {
  // Only a chunk that starts right behind the last page can join it, so chunks should come in the
  // order of the diff; others just stay separate pages. A chunk that exceeds a limit by itself
  // still gets its page, uncut.
  const pages: Array<{ range: LineRange; chars: number }> = [];
  for (const { startLine, endLine, chars } of chunks) {
    const last = pages.at(-1);
    // The limit of lines includes both ends: 1-600 and 601-1000 may join, as 1000 - 1 is below
    // 1000, while 601-1001 begins a new page.
    const fits =
      last &&
      last.range[1] + 1 === startLine &&
      last.chars + chars <= READ_FILE_CHAR_CAP / 2 &&
      endLine - last.range[0] < MAX_PAGE_LINES;
    if (fits) {
      // Changes only the pair that the `push` below has made, not the chunks of the plan.
      last.range[1] = endLine;
      last.chars += chars;
    } else pages.push({ range: [startLine, endLine], chars });
  }
  return pages.map(({ range }) => range);
}

const MAX_PAGE_LINES = 1_000;

/** Tells of findings that the reviewer has to know, right behind the line by which it is recognised. */
export function foldFindings(
  role: string,
  content: string,
  launchPrompt: string,
  findingsFile: string | undefined,
): string {
  if (!launchPrompt.startsWith(IDENTITY_START)) {
    throw new Error(
      `agent-prompt: foldFindings expected the launch prompt to open with its identity line, got: "${launchPrompt.slice(0, 60)}". Keep the identity line first in buildRoleLaunchPrompt, or update the fold.`,
    );
  }
  const end = launchPrompt.indexOf('\n');
  // Without a line break the whole prompt is the identity line, and the rest is empty.
  const [identity, rest] =
    end < 0 ? [launchPrompt, ''] : [launchPrompt.slice(0, end), launchPrompt.slice(end + 1)];
  const what = role === 'verify' ? 'The findings that you judge' : 'The findings so far';
  // With a file, the prompt holds only a pointer, in the very form that `FINDINGS_POINTER` looks
  // for, so the two have to change together. Without one, the findings stand in the prompt itself.
  const section = findingsFile
    ? `**${what} are a file.** Read it after your brief: \`${ToolNames.READ_FILE}(file_path="${findingsFile}")\``
    : `**${what}:**\n\n${content}`;
  return `${identity}\n\n${section}\n${rest}`;
}

/** The file to which `foldFindings` has pointed. */
export function findFindingsPointer(prompt: string): string | undefined {
  return FINDINGS_POINTER.exec(prompt)?.[1];
}

/**
 * Only a path that ends in `.findings.md` matches, which keeps other reads in the prompt, written
 * in the same form, from being taken for this one. Group 1 is the path alone.
 */
const FINDINGS_POINTER = new RegExp(
  `${ToolNames.READ_FILE}\\(file_path="([^"\\n]+\\.findings\\.md)"\\)`,
);
