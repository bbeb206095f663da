/** Messages of other agents of a team join the conversation together with the results of tools. */

import { createDebugLogger } from '../../log/debugLogger.ts';
import type { Part } from '../content/contentTypes.ts';
import type { InboxSource } from './inbox.ts';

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

export function createTeammateSource(
  source: TeammateSource,
  record: (parts: Part[], displayText: string) => void,
): InboxSource {
  const take = () => {
    const drain = drainTeammates(source);
    if (!drain) return undefined;
    return {
      parts: drain.entries.map(({ modelText }) => ({ text: modelText })),
      accept: () => settleBoundaryTeammates(drain, true, source, record),
      giveBack: () => settleBoundaryTeammates(drain, false, source, record),
    };
  };
  return { kind: 'teammate', take };
}

export function drainTeammates(source: TeammateSource): TeammateDrain | undefined {
  const entries = source.take();
  return entries.length > 0 ? { entries, generation: source.getGeneration() } : undefined;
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
