/*
 * Frees a session from a lock that was left behind, after showing the lock and asking. The work
 * runs through a row of checks, each of which can end it: a valid id, an existing lock, an owner
 * that no longer runs, a terminal, and consent. Refusals are thrown and become a message with exit
 * code 1 in one place. Finding no lock or answering no ends normally.
 */
import { Storage } from '@tarn-code/core/config/storage/storage';
import {
  type FoundSessionLock,
  findSessionLock,
  type OwnerPlace,
  unlockSession,
} from '@tarn-code/core/sessions/lock/unlockSession';
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { formatDuration } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { applyRuntimeFolder } from '../../config/runtimeFolder.ts';
import { askForConsent, isAtTerminal } from '../askAtTerminal.ts';
import { loadCommandSettings } from '../commandSettings.ts';

/** Shows who holds a session and frees it when the user says so. */
export async function runUnlock(sessionId: string): Promise<void> {
  try {
    await unlock(sessionId);
  } catch (error) {
    writeStderrLine(`Error: ${sanitizeLine(getErrorMessage(error))}`);
    process.exitCode = 1;
  }
}

async function unlock(sessionId: string): Promise<void> {
  if (!isValidSessionId(sessionId)) throw new Error(`"${sessionId}" is not the id of a session.`);
  // Has to precede the next line, which reads the runtime folder to search in.
  applyRuntimeFolder(loadCommandSettings().merged, process.cwd());
  const lock = await findSessionLock(Storage.getRuntimeBaseDir(), sessionId);
  if (!lock) return writeStdoutLine('This session is not locked.');

  // Sanitized line by line and joined afterwards, so the breaks between the lines stay.
  const description = describeLock(lock).map(sanitizeLine).join('\n');
  // A running owner can't be overruled here: the question is never asked.
  if (lock.isOwnerRunning) {
    writeStdoutLine(description);
    throw new Error(
      `Process ${lock.record?.pid} is running and has this session open. Close the session there.`,
    );
  }
  // The description is still printed, so a script's log shows who held the session. At a terminal
  // it is part of the question instead.
  if (!isAtTerminal()) {
    writeStdoutLine(description);
    throw new Error('Only somebody at a terminal can confirm this. Run the command there.');
  }
  const isFreed = await askForConsent({
    text: `${description}\nTwo writers at once would damage the session.`,
    question: 'Is no other tarn using it, so that it can be freed?',
  });
  if (!isFreed) return writeStdoutLine('The lock stays.');
  // The lock found before the question is passed on, so what gets freed is what the user was
  // shown.
  const renamed = await unlockSession(lock);
  writeStdoutLine('The session is free. Its lock was kept as:');
  for (const path of renamed) writeStdoutLine(path);
}

function describeLock({ record, text, place, lockPath, leftOvers }: FoundSessionLock): string[] {
  const lines = [`Lock: ${lockPath}`];
  if (record) {
    // A sealed lock counts from the moment it was sealed, any other from when it was acquired.
    const since = record.state === 'sealed' ? record.sealed_at : record.acquired_at;
    const age = formatDuration(Date.now() - Date.parse(since), { hideTrailingZeros: true });
    lines.push(
      `Owner: process ${record.pid} (${record.process_kind}) on ${record.hostname}${place ? `, ${PLACES[place]}` : ''}`,
      `State: ${record.state === 'sealed' ? 'handed over' : 'open'} since ${since} (${age})`,
    );
  } else {
    // Without a record, the text decides: undefined means there was nothing to read, while any
    // text, even an empty one, means a lock that can't be understood.
    lines.push(text === undefined ? 'Owner: none' : 'Owner: unknown, the lock is damaged');
  }
  if (leftOvers.length > 0) lines.push(`Files left beside it: ${leftOvers.length}`);
  return lines;
}

/**
 * The Record type demands a text for each OwnerPlace, so a new place doesn't compile until it is
 * described here.
 */
const PLACES: Record<OwnerPlace, string> = {
  here: 'this machine',
  'other-host': 'another machine',
  'other-boot': 'this machine before it was restarted',
  'other-container': 'this machine, but in another container',
};
