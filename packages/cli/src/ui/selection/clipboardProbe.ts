import { spawn } from 'node:child_process';

/** What the program prints, or nothing when it fails or takes too long. */
export function runProbe(command: string, args: readonly string[]): Promise<Buffer | undefined> {
  return new Promise(resolve => {
    const child = spawn(command, args, {
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: PROCESS_TIMEOUT_MS,
      killSignal: 'SIGKILL',
    });
    const chunks: Buffer[] = [];
    child.stdout.on('data', (chunk: Buffer) => chunks.push(chunk));
    child.once('error', () => resolve(undefined));
    child.once('close', code => resolve(code === 0 ? Buffer.concat(chunks) : undefined));
  });
}

const PROCESS_TIMEOUT_MS = 3_000;
