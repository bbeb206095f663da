/** Puts the body of a review together, and trims it to what the platform takes. */
import type { Bilingual } from './composeGates.ts';

/**
 * Lays bilingual sections out as Markdown and drops entries until the text fits the limit of the
 * platform. `layOutBody` renders everything once to learn the size, then lowers that number by an
 * estimate for each entry it drops. Ranked sections lose entries first, in the order of their
 * ranks, and then the bulleted ones marked `keep`, down to one entry each. What was dropped is
 * told in a notice within the body, and the returned ranks let `describeTrimming` word the same
 * for the terminal.
 */
export interface BodySection {
  /** What goes first when there is too much: 0, then 1, then 2. */
  rank: 'keep' | TrimRank;
  heading?: Bilingual;
  /** Nothing gives no section. */
  entries: readonly Bilingual[];
  /** Without bullets. */
  isProse?: boolean;
}

type TrimRank = 0 | 1 | 2;

export interface TrimmedBody {
  text: string;
  droppedRanks: TrimRank[];
}

export const BODY_MAX_CHARS = 65_536;

/** `end` stands below everything else: what later rounds read. */
export function layOutBody(
  sections: readonly BodySection[],
  end: string,
  isBilingual: boolean,
): TrimmedBody {
  // The entries are copied because dropping pops from these arrays, and the caller's must stay as
  // they are.
  const kept = sections.map(section => ({ ...section, entries: [...section.entries] }));
  // Room for the notice is set aside even when none is needed, so trimming starts once the
  // sections and `end` together pass 65,536 − 1,200 = 64,336 characters.
  const total = () => render(kept, isBilingual).length + end.length + NOTICE_ROOM;
  const dropped = new Map<TrimRank, number>();
  let isBlockingCut = false;
  let size = total();
  const drop = (section: (typeof kept)[number]) => {
    const entry = section.entries.pop();
    size -= entry ? sizeOf(entry, isBilingual) : 0;
  };
  for (const rank of [0, 1, 2] as const) {
    // Filtering makes a new array, so the reversal leaves the order in `kept` alone, while the
    // sections in it are the same objects. The last section loses its last entries first.
    for (const section of kept.filter(it => it.rank === rank).reverse()) {
      while (size > BODY_MAX_CHARS && section.entries.length > 0) {
        drop(section);
        dropped.set(rank, (dropped.get(rank) ?? 0) + 1);
      }
    }
  }
  // The last resort, after all ranked entries are gone. Prose is left whole, and one entry stays
  // so that the section doesn't vanish.
  for (const section of kept.filter(it => it.rank === 'keep' && !it.isProse).reverse()) {
    while (size > BODY_MAX_CHARS && section.entries.length > 1) {
      drop(section);
      isBlockingCut = true;
    }
  }
  // A Map keeps the order of insertion, so the ranks come out ascending.
  const droppedRanks = [...dropped.keys()];
  const count = [...dropped.values()].reduce((sum, it) => sum + it, 0);
  const notice = trimNotice(droppedRanks, count, isBlockingCut);
  const parts = [
    render(kept, isBilingual),
    notice && (isBilingual ? `${notice.en}\n\n${notice.zh}` : notice.en),
    end,
  ];
  return { text: parts.filter(Boolean).join('\n\n'), droppedRanks };
}

/**
 * Has to hold the notice in both languages and the blank lines that join the parts.
 */
const NOTICE_ROOM = 1_200;

function render(sections: readonly BodySection[], isBilingual: boolean): string {
  return sections
    .filter(({ entries }) => entries.length > 0)
    .flatMap(section => {
      if (!isBilingual) return [renderIn(section, 'en')];
      // Words of a model or a stranger are the same in both, so they stand there once.
      const entries = section.entries.filter(({ en, zh }) => en !== zh);
      // The Chinese half repeats only entries that differ. If none does, the section stands once
      // under a joint heading: `A` and `B` become `A / B`.
      if (entries.length > 0)
        return [renderIn(section, 'en'), renderIn({ ...section, entries }, 'zh')];
      const { heading } = section;
      const both = heading && { en: `${heading.en} / ${heading.zh}`, zh: '' };
      return [renderIn({ ...section, ...(both && { heading: both }) }, 'en')];
    })
    .join('\n\n');
}

function renderIn({ heading, entries, isProse }: BodySection, language: keyof Bilingual): string {
  const lines = entries.map(entry => (isProse ? entry[language] : `- ${entry[language]}`));
  return [...(heading ? [`**${heading[language]}**`, ''] : []), ...lines].join('\n');
}

/**
 * The 3 stands for the bullet, its space and the line break. With 40 English and 20 Chinese
 * characters that is 43 + 23 = 66, or 43 if only English is shown.
 */
function sizeOf({ en, zh }: Bilingual, isBilingual: boolean): number {
  return en.length + 3 + (isBilingual && zh !== en ? zh.length + 3 : 0);
}

const RANK_NAMES: Readonly<Record<TrimRank, Bilingual>> = {
  0: { en: 'findings of earlier rounds', zh: '此前轮次的发现' },
  1: { en: 'deferred findings', zh: '延后发现' },
  2: { en: 'notes on what was not checked', zh: '未检查事项' },
};

function trimNotice(
  ranks: readonly TrimRank[],
  sections: number,
  isBlockingCut: boolean,
): Bilingual | undefined {
  if (ranks.length === 0 && !isBlockingCut) return undefined;
  const names = ranks.map(rank => RANK_NAMES[rank]);
  const hasDeferred = ranks.includes(1);
  return {
    en: `⚠️ This body was trimmed to fit GitHub's ${BODY_MAX_CHARS}-character review limit: ${names.map(it => it.en).join(' and ')} did not fit (${sections} section(s)). Sentences below that refer to them still hold — read them in the terminal report${hasDeferred ? ", and deferred findings in this run's findings artifact" : ''}.${isBlockingCut ? '' : ' Nothing blocking was trimmed.'}`,
    zh: `⚠️ 为适配 GitHub ${BODY_MAX_CHARS} 字符的评审正文上限，本正文已裁剪：${names.map(it => it.zh).join('与')}未能放入（共 ${sections} 个段落）。下方引用它们的句子依然成立——请在终端报告中查看${hasDeferred ? '，延后发现另见本次运行的 findings 工件' : ''}。${isBlockingCut ? '' : '被裁剪的均非阻断内容。'}`,
  };
}

/** What the model has to tell the user, since the posted body can't. */
export function describeTrimming(ranks: readonly TrimRank[]): string | undefined {
  if (ranks.length === 0) return undefined;
  const names = ranks.map(rank => RANK_NAMES[rank].en).join(' and ');
  const place = ranks.includes(1) ? 'the deferred findings are in the findings artifact; ' : '';
  const onlyCopy = ranks.length === 1 ? '' : ' of the disclosures among them';
  // Rank 2 decides the ending. Alone it gives "their only other copy"; with ranks 1 and 2 the
  // claim is narrowed to "the disclosures among them", since deferred findings are in the artifact
  // as well.
  const end = ranks.includes(2)
    ? `, which is ${ranks.length === 1 ? 'their only other copy' : `the only other copy${onlyCopy}`}`
    : ', though every section that went also has a durable copy elsewhere';
  return `body budget: ${names} did not fit GitHub's ${BODY_MAX_CHARS}-character review limit and ${ranks.length > 1 ? 'were' : 'was'} trimmed from the posted body — ${place}repeat the trimmed sections in your terminal summary${end}`;
}
