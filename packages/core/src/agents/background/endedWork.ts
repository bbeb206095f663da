interface EndedEntry {
  status: string;
  startTime: number;
  endTime?: number;
}

/** What has ended, the first end first. */
export function listEnded<Entry extends EndedEntry>(entries: Iterable<Entry>): Entry[] {
  const getEnd = ({ endTime, startTime }: Entry) => endTime ?? startTime;
  return [...entries]
    .filter(({ status }) => status !== 'running')
    .sort((a, b) => getEnd(a) - getEnd(b) || a.startTime - b.startTime);
}

/** A long session starts thousands of commands, and only the last ones are asked for. */
export function forgetOldest<Entry extends EndedEntry & { id: string }>(
  entries: Map<string, Entry>,
  kept: number,
): void {
  const ended = listEnded(entries.values());
  for (const { id } of ended.slice(0, Math.max(0, ended.length - kept))) entries.delete(id);
}
