import type { SideQueryConfig } from '@tarn-code/core/engine/sideRequests/sideQuery';
import { aggregateFacetsData, type FacetTotals, generateFacets } from './facets.ts';
import { generateMetrics, type InsightMetrics } from './insightMetrics.ts';
import {
  generateQualitativeInsights,
  INSIGHT_TYPES,
  type QualitativeInsights,
} from './qualitativeInsights.ts';
import { readSessionDigest, type SessionDigest, scanChatFiles } from './sessionDigest.ts';

export interface InsightData extends InsightMetrics, FacetTotals {
  qualitative: QualitativeInsights;
  judgedSessions: number;
  /** There are so many that only the newest ones were to be judged. */
  isLimited: boolean;
  /** Sessions about which the model gave no useful answer. */
  unjudgedSessions: number;
  /** Why the last of them has none. */
  problem?: string;
}

export interface InsightConfig extends SideQueryConfig {
  getFastModel(): string | undefined;
}

export type ReportProgress = (stage: string, percentage: number) => void;

export interface InsightOptions {
  signal: AbortSignal;
  onProgress?: ReportProgress;
  /** Called before the first request: the user should know what is sent, and where. */
  onRequests?: (count: number, model: string) => void;
}

/** Reads the user's past sessions, of which the newest are judged by a model. */
export async function generateInsights(
  config: InsightConfig,
  projectsFolder: string,
  facetsFolder: string,
  { signal, onProgress, onRequests }: InsightOptions,
): Promise<InsightData> {
  onProgress?.('Scanning chat history...', 0);
  const files = await scanChatFiles(projectsFolder);

  onProgress?.('Crunching the numbers', 10);
  const sessions: SessionDigest[] = [];
  const conversations: SessionDigest[] = [];
  // All readers take from the same queue.
  const queue = files.entries();
  const read = async (withText: boolean) => {
    for (const [index, file] of queue) {
      const session = await readSessionDigest(file, { signal, withText }).catch(() =>
        signal.throwIfAborted(),
      );
      onProgress?.('Crunching the numbers', 10 + Math.floor((10 * index) / files.length));
      // A file without a record of its own is no session: torn at its first line, or just forked.
      if (!session || (session.promptTimes.length === 0 && session.events.length === 0)) continue;
      sessions.push(session);
      if (session.text === undefined) continue;
      conversations.push(session);
      if (conversations.length >= MAX_CONVERSATIONS) return;
    }
  };
  await read(true);
  // Of older sessions only the figures count, which take little room.
  await Promise.all(Array.from({ length: FILES_AT_ONCE }, () => read(false)));
  const metrics = generateMetrics(sessions);

  onProgress?.('Preparing sessions...', 20);
  const model = config.getFastModel() ?? config.getModel();
  const { facets, problem } = await generateFacets(config, model, conversations, facetsFolder, {
    signal,
    onRequests: count => onRequests?.(count + INSIGHT_TYPES.length, model),
    onAnswer: (answered, count) =>
      onProgress?.('Preparing sessions...', 20 + Math.floor((60 * answered) / count)),
  });

  onProgress?.('Generating personalized insights...', 80);
  const qualitative =
    facets.length > 0
      ? await generateQualitativeInsights(config, model, metrics, facets, signal)
      : {};

  onProgress?.('Assembling report...', 100);
  return {
    ...metrics,
    qualitative,
    ...aggregateFacetsData(facets),
    judgedSessions: facets.length,
    isLimited: conversations.length >= MAX_CONVERSATIONS,
    unjudgedSessions: conversations.length - facets.length,
    ...(problem !== undefined && { problem }),
  };
}

const MAX_CONVERSATIONS = 200;
const FILES_AT_ONCE = 8;
