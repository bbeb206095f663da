import { totalmem } from 'node:os';

const MIB = 1_048_576;

/**
 * The heap in MiB that a process of the agent should get: half of the memory it may use. In a
 * container that is less than the machine has, and a larger heap would only bring the killer.
 */
export function getHeapTargetMb(
  totalMemory: number = totalmem(),
  constrainedMemory: number | undefined = process.constrainedMemory?.(),
): number {
  // Without a limit the system reports none, zero or an absurdly large number.
  const usable = constrainedMemory ? Math.min(totalMemory, constrainedMemory) : totalMemory;
  return Math.floor(usable / MIB / 2);
}
