/** Wants the lock of an update, prints whether it got it, and lives until its input ends. */
import { acquireLock } from '@tarn-code/cli/updates/standalone/updateLock';

console.log(await acquireLock(process.argv[2] ?? ''));
process.stdin.resume().on('end', () => process.exit(0));
