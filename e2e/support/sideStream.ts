/**
 * Mirrors 10 MB to a side stream and ends as the interface does: `node sideStream.mjs <target>`.
 * Prints how long the end took.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { DualOutputBridge } from '@tarn-code/cli/sideChannel/dualOutputBridge';
import { openSideStream } from '@tarn-code/cli/sideChannel/openSideStream';
import { Config } from '@tarn-code/core/config/config';
import { exitAfterCleanup } from '@tarn-code/core/runtime/exitCleanup';

const bridge = new DualOutputBridge(
  new Config({ sessionId: 'side' }),
  await openSideStream(process.argv[2] ?? ''),
);
for (let count = 0; count < 10; count++) {
  bridge.emitSystemMessage('note', { text: 'x'.repeat(1_048_576) });
  // A reader that reads gets the time for it.
  await delay(20);
}
const start = Date.now();
await bridge.shutdown();
process.stdout.write(String(Date.now() - start));
await exitAfterCleanup(0);
