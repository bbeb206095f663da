/*
 * Holds the service record for the daemon: the first take writes it, later ones only update it,
 * and a release removes it. Whether it is held shows in the one private field, so a take may be
 * repeated with other groups, and a release without a take does nothing.
 */
import {
  readServiceRecord,
  removeServiceRecord,
  ServiceConflictError,
  type ServiceRecord,
  updateServiceRecord,
  writeServiceRecord,
} from '../../channels/serviceRecord/serviceRecord.ts';
import { ChannelWorkerControlError } from './channelErrors.ts';
import type { TargetGroup } from './channelSelection.ts';

/** The record by which at most one service of a user runs channels. The daemon has it while any channel runs. */
export class ChannelReservation {
  private record: ServiceRecord | undefined;

  static assertFree(): void {
    const other = readServiceRecord();
    if (other) throw describeConflict(other);
  }

  take(groups: readonly TargetGroup[]): void {
    // A name that two workspaces share stands here once, while `workers` below keeps it for both.
    const channels = [...new Set(groups.flatMap(group => group.channels))];
    if (!this.record) this.record = reserve(channels);
    const workers = groups.map(group => ({ ...group, channels: [...group.channels] }));
    updateServiceRecord(this.record, { channels, workers });
  }

  release(): void {
    if (this.record) removeServiceRecord(this.record);
    this.record = undefined;
  }
}

function reserve(channels: readonly string[]): ServiceRecord {
  // This first look yields an error that names the owner and its PID. Writing can still fail when
  // another service is quicker, so the catch looks again, and reports a service that is starting
  // if there is still no record to read.
  ChannelReservation.assertFree();
  try {
    return writeServiceRecord(channels, 'serve');
  } catch (error) {
    if (!(error instanceof ServiceConflictError)) throw error;
    // It has come in between.
    ChannelReservation.assertFree();
    throw new ChannelWorkerControlError('channel_service_starting', error.message, {
      cause: error,
    });
  }
}

function describeConflict({ owner, pid }: ServiceRecord): ChannelWorkerControlError {
  const name = owner === 'serve' ? 'tarn serve' : 'tarn channel start';
  const message = `Channel service is already running under ${name} (PID ${pid}). Stop it before enabling daemon-managed channels.`;
  return new ChannelWorkerControlError('channel_service_conflict', message);
}
