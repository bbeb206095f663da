/*
 * Prints whether the channel service runs and how its channels are. The service record tells which
 * process and channels there are, and the stored channel status tells how each one is; the two are
 * joined by a key of channel name and workspace.
 */
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import {
  describeChannelStatus,
  getStatusKey,
  readChannelStatus,
} from '../../channels/host/channelStatus.ts';
import { readServiceRecord } from '../../channels/serviceRecord/serviceRecord.ts';

/** `tarn channel status` */
export function showChannelStatus(): void {
  const record = readServiceRecord();
  if (!record) {
    writeStdoutLine('No channel service is running.');
    return;
  }
  // A record without workers is treated as a single worker with no workspace, so one loop serves
  // both kinds.
  const { pid, startedAt, channels, workers = [{ channels }] } = record;
  writeStdoutLine(`The channel service runs (PID ${pid}, for ${formatUptime(startedAt)}).`);
  const status = readChannelStatus();
  for (const worker of workers) {
    const { workspaceCwd } = worker;
    if (workspaceCwd !== undefined && workers.length > 1)
      writeStdoutLine(sanitizeLine(workspaceCwd));
    for (const name of worker.channels) {
      // A channel that has reported nothing yet is described from an empty status.
      const own = status.get(getStatusKey(name, workspaceCwd)) ?? {};
      writeStdoutLine(`  ${sanitizeLine(describeChannelStatus(name, own))}`);
    }
  }
}

/**
 * Shows at most three units and drops what is smaller: 93,784 seconds become "1d 2h 3m", and 125
 * seconds "2m 5s".
 */
export function formatUptime(startedAt: string, now = Date.now()): string {
  const seconds = Math.floor((now - Date.parse(startedAt)) / 1_000);
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (days > 0) return `${days}d ${hours % 24}h ${minutes % 60}m`;
  if (hours > 0) return `${hours}h ${minutes % 60}m`;
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
