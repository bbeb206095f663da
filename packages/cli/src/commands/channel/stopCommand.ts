/*
 * Ends the recorded channel service, first politely and then by force. It sends SIGTERM, waits up
 * to 20 seconds, sends SIGKILL if the process is still there, and waits 2 seconds more. A service
 * that belongs to tarn serve is left alone, and one that can't be stopped is explained with exit
 * code 1.
 */
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import {
  getServiceRecordPath,
  readServiceRecord,
  type ServiceRecord,
  type SignalOutcome,
  signalService,
  waitForExit,
} from '../../channels/serviceRecord/serviceRecord.ts';

/** `tarn channel stop` */
export async function stopChannels(): Promise<void> {
  const record = readServiceRecord();
  if (!record) return writeStdoutLine('No channel service is running.');
  if (record.owner === 'serve') {
    writeStderrLine(
      `Error: Channel service is managed by tarn serve (PID ${record.pid}, started ${record.startedAt}).`,
    );
    writeStderrLine('Stop the tarn serve process to stop managed channels.');
    process.exitCode = 1;
    return;
  }
  let outcome = signalService(record, 'SIGTERM');
  // SIGKILL follows only a SIGTERM that was delivered. If the first signal failed, its outcome is
  // kept for the message below.
  if (outcome === 'sent' && !(await waitForExit(record, ORDERLY_END_MS))) {
    outcome = signalService(record, 'SIGKILL');
  }
  // Asked whatever the outcome was, since the process may have ended by itself after a signal that
  // failed.
  if (await waitForExit(record, KILL_MS)) {
    // Sweeps the record of one that was killed.
    readServiceRecord();
    return writeStdoutLine('The channel service has stopped.');
  }
  writeStderrLine(describeUnstoppable(record, outcome));
  process.exitCode = 1;
}

/**
 * The order matters: a lack of permission explains the failure whether or not the record has a
 * process token, so it is told first. Without a token the PID may belong to another program, and
 * the user has to judge that.
 */
function describeUnstoppable({ pid, procStart }: ServiceRecord, outcome: SignalOutcome): string {
  const path = getServiceRecordPath();
  if (outcome === 'not-permitted') {
    return `Permission denied signalling the service (PID ${pid}); it may be owned by another user sharing this home. Stop it as that user — once the process is gone, the record at ${path} is swept on the next read.`;
  }
  if (procStart === null) {
    return `Could not stop PID ${pid}, and the record carries no process token, so this command cannot confirm it is the channel service. If no channel service is running, delete ${path} and start again.`;
  }
  // A SIGTERM that worked has been waited out by now, so "sent" stands for the SIGKILL here.
  return outcome === 'sent'
    ? `Service is still running after SIGKILL; its record at ${path} was left in place.`
    : `Failed to signal the service and could not re-verify its process token; its record at ${path} was left in place.`;
}

/** Chats are told, and sessions stored. */
const ORDERLY_END_MS = 20_000;
/**
 * Shorter, because a process can't catch SIGKILL and has nothing to finish.
 */
const KILL_MS = 2_000;
