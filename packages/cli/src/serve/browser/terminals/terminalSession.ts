import { setTimeout } from 'node:timers/promises';
import { KnownGroups } from '@tarn-code/acp-bridge/process/knownGroups';
import { type ProcessTable, queryProcessTable } from '@tarn-code/acp-bridge/process/processTable';
import { signalGroup } from '@tarn-code/core/utils/process/processGroups';

/**
 * First the hang-up that closing a window means. Programs that were told to ignore it, such as those behind
 * `nohup`, were started in a window that nobody can open again: they end, too.
 */
export async function endTerminalSession(shellPid: number, hangUp: () => void): Promise<void> {
  const groups = new KnownGroups(shellPid);
  // What belongs to a shell is told by the shell, so it is asked for while that is there.
  const before = await queryProcessTable().catch(() => undefined);
  if (before) groups.update(before);
  hangUp();
  await setTimeout(HANG_UP_GRACE_MS);
  const after = await queryProcessTable().catch(() => undefined);
  if (!after) return;
  groups.update(after, true);
  const left = new Set([...groups.inOrderOfEnd(), ...findSessionGroups(after, shellPid)]);
  for (const group of left) signalGroup(group, 'SIGKILL');
}

/** Only Linux tells the session of a process. By it, those are found that have lost their parents. */
function findSessionGroups({ rowsByPid }: ProcessTable, shellPid: number): number[] {
  return [...rowsByPid.values()].flatMap(({ session, pgid }) =>
    session === shellPid ? [pgid] : [],
  );
}

const HANG_UP_GRACE_MS = 2_000;
