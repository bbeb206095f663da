import { existsSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { Worker, type WorkerOptions } from 'node:worker_threads';

/** Programs for threads and processes of their own. The build makes a file of each, beside the main program. */
const workerSources = {
  fuzzyWorker: 'packages/core/src/files/search/fuzzyWorker.ts',
  fallbackGrepWorker: 'packages/core/src/tools/search/fallbackGrepWorker.ts',
  htmlWorker: 'packages/core/src/tools/web/htmlWorker.ts',
  workflowSandbox: 'packages/core/src/workflows/sandboxChild.ts',
  voiceCapture: 'packages/cli/src/voice/capture/captureProgram.ts',
} as const;

export type WorkerName = keyof typeof workerSources;

/** The caller ends the worker that it has started. */
export async function startWorker(name: WorkerName, options?: WorkerOptions): Promise<Worker> {
  return new Worker(await findWorkerFile(name), options);
}

export async function findWorkerFile(name: WorkerName): Promise<string> {
  if (typeof TARN_BUILD_VERSION === 'string') {
    return fileURLToPath(new URL(`${name}.mjs`, import.meta.url));
  }
  return await bundleFromSources(workerSources[name]);
}

declare const TARN_BUILD_VERSION: string | undefined;

/** A thread of Node.js can't run TypeScript that loads further TypeScript. */
async function bundleFromSources(source: string): Promise<string> {
  let folder = path.dirname(fileURLToPath(import.meta.url));
  while (!existsSync(path.join(folder, source)) && folder !== path.dirname(folder)) {
    folder = path.dirname(folder);
  }
  const { bundleScript }: { bundleScript(file: string): Promise<string> } = await import(
    pathToFileURL(path.join(folder, 'scripts', 'build', 'bundle.mjs')).href
  );
  return await bundleScript(source);
}
