import {
  closesFence,
  type FenceLine,
  isMathFence,
  readFenceLine,
} from '../../text/markdownBlocks.ts';
import { scanMarkdown } from './blockScanner.ts';
import { OpenCodeFollower } from './openCode.ts';

/** How many blocks a text holds of each kind that can be copied by its number. */
export interface SourceBlockCounts {
  /** By language in lower case. */
  codeBlockLanguageCounts: ReadonlyMap<string, number>;
  mathBlockCount: number;
}

export const NO_SOURCE_BLOCKS: SourceBlockCounts = {
  codeBlockLanguageCounts: new Map(),
  mathBlockCount: 0,
};

export function countMarkdownSourceBlocks(text: string): SourceBlockCounts {
  const codeBlockLanguageCounts = new Map<string, number>();
  let mathBlockCount = 0;
  let fence: FenceLine | undefined;
  let isInMath = false;
  for (const line of text.split(/\r?\n/)) {
    if (fence) {
      if (closesFence(fence, line)) fence = undefined;
    } else if (isInMath) {
      isInMath = !isMathFence(line);
    } else if (isMathFence(line)) {
      isInMath = true;
      mathBlockCount++;
    } else {
      fence = readFenceLine(line);
      if (fence?.language) {
        const count = codeBlockLanguageCounts.get(fence.language) ?? 0;
        codeBlockLanguageCounts.set(fence.language, count + 1);
      }
    }
  }
  return { codeBlockLanguageCounts, mathBlockCount };
}

export function addSourceBlockCounts(
  first: SourceBlockCounts,
  second: SourceBlockCounts,
): SourceBlockCounts {
  const counts = new Map(first.codeBlockLanguageCounts);
  for (const [language, count] of second.codeBlockLanguageCounts) {
    counts.set(language, (counts.get(language) ?? 0) + count);
  }
  return {
    codeBlockLanguageCounts: counts,
    mathBlockCount: first.mathBlockCount + second.mathBlockCount,
  };
}

/**
 * Where a growing text can be cut: nothing that follows changes how the part before is drawn. 0 when
 * there is no such place. The rest begins with the blank line between both parts, which is drawn with it.
 */
export function findSafeSplit(text: string): number {
  const blocks = scanMarkdown(openCode.leaveOutCode(text), { isPending: true });
  const last = blocks.findLastIndex((block, index) => {
    const next = blocks[index + 1];
    // What follows a list may still belong to it.
    if (block.isInList && (!next || next.isInList)) return false;
    return next ? next.hasGap : block.isFollowedByGap;
  });
  return blocks[last]?.end ?? 0;
}

const openCode = new OpenCodeFollower();
