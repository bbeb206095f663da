/**
 * Says that it is there, and at the first word wants the locks of some updates: `node updateLock.mjs <lock>...`.
 * Prints for each whether it got it, and lives until its input ends.
 */
import { acquireLock } from '@tarn-code/cli/updates/standalone/updateLock';

process.stdin.once('data', async () => {
  const taken: boolean[] = [];
  for (const lock of process.argv.slice(2)) taken.push(await acquireLock(lock));
  console.log(JSON.stringify(taken));
});
process.stdin.on('end', () => process.exit(0));
console.log('"ready"');
