// The script of the loop skill. It prints what a tick says: node autonomousTick.mjs [dynamic|fixed]
import { realpathSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { AutonomousLoopTickResolver, type LoopMode, type LoopTick } from './loopTicks.ts';

const resolver = new AutonomousLoopTickResolver();

export const resetCache = (): void => resolver.resetCache();
export const markDelivered = (): void => resolver.markDelivered();
export const resolveAutonomous = (mode: LoopMode): LoopTick => resolver.resolveAutonomous(mode);

const [, script, mode] = process.argv;
if (script && realpathSync(script) === fileURLToPath(import.meta.url)) {
  console.log(resolveAutonomous(mode === 'fixed' ? 'fixed' : 'dynamic').modelText);
}
