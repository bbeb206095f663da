// Runs a stand-in server as a program: node stdioServer.mjs '{"toolCount":3}'
import { spawn } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { LineServer } from './lineServer.mjs';
import { createStandInServer } from './standInServer.mjs';

/** @type {import('./standInServer.mjs').StandInBehaviour} */
const behaviour = JSON.parse(process.argv[2] ?? '{}');
if (behaviour.failure) {
  process.stderr.write(`${behaviour.failure}\n`, () => process.exit(1));
} else {
  if (behaviour.leavesChildren) {
    // It holds our streams, so that nobody can tell our end from them.
    const stubborn = "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000);";
    spawn(process.execPath, ['-e', stubborn, 'left-by-stand-in'], { stdio: 'inherit' });
  }
  await wait(behaviour.startDelayMs ?? 0);
  const Server = /** @type {typeof import('@modelcontextprotocol/server').Server} */ (
    /** @type {unknown} */ (LineServer)
  );
  await createStandInServer(behaviour, Server).connect(/** @type {never} */ (undefined));
}
