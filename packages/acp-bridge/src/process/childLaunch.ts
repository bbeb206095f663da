import { getHeapStatistics } from 'node:v8';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { getHeapOptions, getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import { PARENT_CAPABILITY_ENV } from '../protocol/metaKeys.ts';

/** An agent never starts itself again for more memory, so it gets it here. The same for all children. */
export function getAcpMemoryArgs(): readonly string[] {
  memoryArguments ??= chooseMemoryArgs(getHeapTargetMb(), getHeapStatistics().heap_size_limit);
  return memoryArguments;
}

let memoryArguments: readonly string[] | undefined;

export function chooseMemoryArgs(targetMb: number, ownHeapLimit: number): string[] {
  const heapMb = Math.min(targetMb, MAX_HEAP_MB);
  const isMore = heapMb > Math.floor(ownHeapLimit / 1_048_576);
  return [...(isMore ? getHeapOptions(heapMb) : []), '--expose-gc'];
}

const MAX_HEAP_MB = 16_384;

/** `secret` is what the agent knows its parent by. */
export function createAgentEnvironment(env: NodeJS.ProcessEnv, secret: string): NodeJS.ProcessEnv {
  return scrubChildEnvironment(env, { TARN_CODE_SERVE: '1', [PARENT_CAPABILITY_ENV]: secret });
}
