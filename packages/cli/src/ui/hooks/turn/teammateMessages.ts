/** Messages of other agents of a team join the conversation together with the results of tools. */
import type { Part } from '@tarn-code/core/engine/content/contentTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';

export interface TeammateEntry {
  /** What the model reads. */
  modelText: string;
  /** What the user reads. */
  display: string;
}

export interface TeammateSource {
  /** Changes whenever the team does. */
  getGeneration: () => number;
  take: () => TeammateEntry[];
  putBack: (entries: readonly TeammateEntry[]) => void;
}

export interface TeammateDrain {
  entries: readonly TeammateEntry[];
  generation: number;
}

export function drainTeammates(source: TeammateSource | undefined): TeammateDrain | undefined {
  const entries = source?.take() ?? [];
  return source && entries.length > 0 ? { entries, generation: source.getGeneration() } : undefined;
}

/** Settles what a request carried. Messages of a team that is gone mean nothing to the next one. */
export function settleBoundaryTeammates(
  { entries, generation }: TeammateDrain,
  isAccepted: boolean,
  source: TeammateSource,
  record: (parts: Part[], displayText: string) => void,
): void {
  const count = entries.length;
  if (source.getGeneration() !== generation) {
    const kind = isAccepted ? 'accepted' : 'refused';
    logger.debug(`dropping ${count} ${kind} teammate message(s): team changed while in flight`);
  } else if (isAccepted) {
    logger.debug(`recording ${count} boundary-delivered teammate message(s)`);
    record(
      entries.map(({ modelText }) => ({ text: modelText })),
      entries.map(({ display }) => display).join('; '),
    );
  } else {
    logger.debug(`restoring ${count} teammate message(s) after failed/cancelled submission`);
    source.putBack(entries);
  }
}

const logger = createDebugLogger('TURN_STREAM');
