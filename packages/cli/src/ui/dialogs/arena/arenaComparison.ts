/** How the results of an arena differ. */
import { summarizeDiff } from '@tarn-code/core/agents/arena/agentDiff';

/**
 * Both sources are optional. Where there is a summary, the diff is not read.
 */
export interface ComparedAgent {
  label: string;
  diff?: string | undefined;
  diffSummary?: { files: readonly string[]; additions: number; deletions: number } | undefined;
}

export interface DiffStats {
  text: string;
  additions: number;
  deletions: number;
}

export function getDiffStats({ diff, diffSummary }: Omit<ComparedAgent, 'label'>): DiffStats {
  // Empty text means that there was nothing to count, unlike "+0/-0", which a summary without
  // changes gives.
  if (!diffSummary && !diff) return { text: '', additions: 0, deletions: 0 };
  const { additions, deletions } = diffSummary ?? summarizeDiff(diff ?? '');
  return { text: `+${additions}/-${deletions}`, additions, deletions };
}

export interface FileGroup {
  label: string;
  files: string[];
}

/** First the files that several agents have changed, then those of each alone. */
export function getComparisonFileGroups(agents: readonly ComparedAgent[]): FileGroup[] {
  // Keyed by the agent itself, so two with the same label stay apart. The set makes a file count
  // once for each agent, however often its list names it.
  const filesOf = new Map(agents.map(agent => [agent, new Set(getAgentFiles(agent))]));
  const counts = new Map<string, number>();
  for (const files of filesOf.values()) {
    for (const file of files) counts.set(file, (counts.get(file) ?? 0) + 1);
  }
  // With z, common and B from one agent and common from another, the counts are 1, 2 and 1: only
  // common is shared, and the others go to the first agent.
  const common = [...counts].filter(([, count]) => count > 1).map(([file]) => file);
  const own = agents.map(agent => ({
    label: `${agent.label}-only`,
    files: [...(filesOf.get(agent) ?? [])].filter(file => counts.get(file) === 1).sort(),
  }));
  // The common group is returned even without files, so callers have to expect an empty one;
  // groups of single agents are dropped when empty.
  return [
    { label: 'common', files: common.sort() },
    ...own.filter(({ files }) => files.length > 0),
  ];
}

/**
 * An agent with neither source is summarized from an empty diff.
 */
function getAgentFiles({ diff = '', diffSummary }: ComparedAgent): readonly string[] {
  return (diffSummary ?? summarizeDiff(diff)).files;
}
