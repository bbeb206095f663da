// A process that writes a session's transcript while others want to do the same.
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { setTimeout as sleep } from 'node:timers/promises';
import { SessionWriterLease } from '@tarn-code/core/sessions/lock/sessionWriterLease';
import { SessionWriterError } from '@tarn-code/core/sessions/lock/writerErrors';
import { isPidAlive, isZombie } from '@tarn-code/core/utils/process/processIdentity';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';

const [task, runtimeBaseDir = '', sessionId = '', rounds = '1'] = process.argv.slice(2);
const chats = `${runtimeBaseDir}/projects/p/chats`;
const transcriptPath = `${chats}/${sessionId}.jsonl`;

if (process.env['NO_HARD_LINKS']) {
  fs.link = async () => {
    throw Object.assign(new Error('EACCES: no links here'), { code: 'EACCES' });
  };
  // The assignment changes only the default export's object; this call carries it over to named
  // imports of the same built-in module.
  syncBuiltinESMExports();
}

mkdirSync(chats, { recursive: true });
switch (task) {
  case 'write-for-ever': {
    const lease = await acquire();
    // A line is printed only after its record's append has finished, so the output of a killed
    // process names no record that was still being written. The padding grows from 0 to 2999
    // characters and is empty again at n = 3000.
    for (let n = 0; ; n++) {
      await lease.appendJsonLine({ pid: process.pid, n, padding: 'x'.repeat(n % 3000) });
      writeStdoutLine(`${process.pid}-${n}`);
    }
  }
  case 'fill-disk': {
    const lease = await acquire();
    await report(async () => {
      // Only a failing append leaves this loop. `report` prints the failure, and the lease is
      // sealed afterwards all the same.
      for (let n = 0; ; n++) {
        await lease.appendJsonLine({ pid: process.pid, n, padding: 'x'.repeat(500) });
        writeStdoutLine(`${process.pid}-${n}`);
      }
    });
    await lease.sealForHandoff();
    break;
  }
  case 'take-turns':
    for (let round = 0; round < Number(rounds); round++) await takeTurn(round);
    break;
  case 'take-once':
    await report(async () => {
      await acquire();
      writeStdoutLine('won');
      await sleep(60_000);
    });
    break;
}

function acquire(): Promise<SessionWriterLease> {
  return SessionWriterLease.acquire({ runtimeBaseDir, sessionId, transcriptPath });
}

async function takeTurn(round: number): Promise<void> {
  await report(async () => {
    const lease = await acquire();
    enter();
    await lease.appendJsonLine({ pid: process.pid, round });
    writeStdoutLine(`${process.pid}-${round}`);
    // The marker must go while the lease is still held: after that, it could already be the next
    // owner's.
    rmSync(`${runtimeBaseDir}/inside`);
    // Round 0 releases, round 1 seals, round 2 releases again, so the next owner meets both ways
    // of giving up the lease.
    await (round % 2 ? lease.sealForHandoff() : lease.release());
  });
}

/** The lock's own checks are not asked whether two processes are inside. */
function enter(): void {
  const path = `${runtimeBaseDir}/inside`;
  try {
    // `wx` fails if the file exists, so the check and the creation are one step.
    writeFileSync(path, String(process.pid), { flag: 'wx' });
  } catch {
    const other = Number(readFileSync(path, 'utf8'));
    // Who was killed is there until his parent notices.
    if (isPidAlive(other) && !isZombie(other)) writeStdoutLine(`OVERLAP with ${other}`);
    writeFileSync(path, String(process.pid));
  }
}

/**
 * Turns a failure into output instead of ending the process, so `take-turns` goes on with its next
 * round after a failed one. The lock's own errors are printed as their bare kind, others as text.
 */
async function report(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    const cause = error instanceof Error ? error.cause : undefined;
    writeStdoutLine(error instanceof SessionWriterError ? error.errorKind : String(error));
    if (cause) writeStdoutLine(`cause: ${cause}`);
  }
}
