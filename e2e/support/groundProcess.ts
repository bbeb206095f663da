// What a process does with the ground layer when others start it, watch it and end it.
import { once } from 'node:events';
import { createDebugLogger, setDebugLogSession } from '@tarn-code/core/log/debugLogger';
import {
  exitAfterCleanup,
  registerCleanup,
  registerSignalHandler,
  registerSyncCleanup,
} from '@tarn-code/core/runtime/exitCleanup';
import { acquireSleepInhibitor } from '@tarn-code/core/runtime/sleepInhibitor';

const [task, ...args] = process.argv.slice(2);

switch (task) {
  case 'log':
    await logInTwoHalves(args[0]!, Number(args[1]));
    break;
  case 'two-routines':
    registerCleanup(() => say('older'));
    // Registered second and slower by 20 ms, so the order of "newer" and "older" in the output
    // shows whether one routine is awaited before the other starts.
    registerCleanup(async () => {
      await new Promise(resolve => setTimeout(resolve, 20));
      say('newer');
    });
    await waitToBeEnded();
    break;
  case 'hanging-routine':
    registerSyncCleanup(() => say('terminal restored'));
    registerCleanup(() => {
      say('hanging');
      // This promise never settles, so whoever awaits the routine can only get on by giving up on
      // it.
      return new Promise(() => {});
    });
    await waitToBeEnded();
    break;
  case 'own-handler':
    registerSignalHandler(signal => {
      say(`asked about ${signal}`);
      return signal === 'SIGINT';
    });
    await waitToBeEnded();
    break;
  case 'throw':
    registerSyncCleanup(() => say('lock removed'));
    throw new Error('unforeseen');
  case 'megabyte':
    process.stdout.write('x'.repeat(2 ** 20));
    await exitAfterCleanup(0);
    break;
  case 'stay-awake':
    await stayAwake();
    break;
}

async function logInTwoHalves(sessionId: string, lines: number): Promise<void> {
  setDebugLogSession({ getSessionId: () => sessionId });
  const logger = createDebugLogger('GROUND');
  for (let line = 0; line < lines; line++) {
    if (line === lines / 2) {
      say('half');
      await once(process.stdin, 'data');
    }
    logger.info(`line ${line}`);
  }
  // Waiting for data has set stdin flowing, and an open stdin would keep the process alive.
  process.stdin.destroy();
}

/** Takes two holds and releases them one by one, as told. */
async function stayAwake(): Promise<void> {
  const holds = [acquireSleepInhibitor(undefined, 'one'), acquireSleepInhibitor(undefined, 'two')];
  say('ready');
  // Each chunk releases one hold, the last taken first, whatever the chunk says.
  for await (const _ of process.stdin) {
    holds.pop()?.release();
    say(`${holds.length} left`);
  }
}

async function waitToBeEnded(): Promise<void> {
  say('ready');
  // Without `resume` nothing would read stdin, and its end would never be noticed.
  await once(process.stdin.resume(), 'end');
}

function say(text: string): void {
  process.stdout.write(`${text}\n`);
}
