import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { describeChannelStatus, readChannelStatus } from '../../channels/host/channelStatus.ts';
import { readServiceRecord } from '../../channels/serviceRecord/serviceRecord.ts';

/** `tarn channel status` */
export function showChannelStatus(): void {
  const record = readServiceRecord();
  if (!record) {
    writeStdoutLine('No channel service is running.');
    return;
  }
  const { pid, startedAt, channels } = record;
  writeStdoutLine(`The channel service runs (PID ${pid}, for ${formatUptime(startedAt)}).`);
  const status = readChannelStatus();
  for (const name of channels) {
    writeStdoutLine(sanitizeLine(`  ${describeChannelStatus(name, status.get(name) ?? {})}`));
  }
}

export function formatUptime(startedAt: string, now = Date.now()): string {
  const seconds = Math.floor((now - Date.parse(startedAt)) / 1_000);
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (days > 0) return `${days}d ${hours % 24}h ${minutes % 60}m`;
  if (hours > 0) return `${hours}h ${minutes % 60}m`;
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}
