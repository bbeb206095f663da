// Programs that turn pictures into text and diagrams into pictures. Those of the project itself are
// only run when the user says so: a repository could bring its own.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { toStartable } from '@tarn-code/core/ide/externalEditors';
import { parsePositiveIntegerEnv, scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isExecutableFile } from '@tarn-code/core/utils/process/findExecutable';

/**
 * Folders are tried in PATH order and the endings of PATHEXT inside each folder, so an earlier
 * folder wins whatever its ending. Nothing runnable gives undefined.
 */
export function findExecutable(command: string, env: NodeJS.ProcessEnv): string | undefined {
  const isWindows = process.platform === 'win32';
  const endings = isWindows
    ? (env['PATHEXT'] ?? '.EXE;.CMD;.BAT;.COM').split(';').filter(Boolean)
    : [''];
  // Resolved against the working directory at each call, not once at the start.
  const projectFolder = path.resolve('node_modules', '.bin');
  const allowsLocal = env['TARN_CODE_MERMAID_ALLOW_LOCAL_RENDERERS'] === '1';
  // A plain copy of the Windows environment tells `PATH` from `Path`, so both are tried. An empty
  // entry would turn into a bare file name in the working directory and is dropped.
  const searched = (env['PATH'] ?? env['Path'] ?? '').split(path.delimiter).filter(Boolean);
  // Package managers put such folders on the PATH when they run scripts, so leaving out
  // `projectFolder` alone would not do. Resolving first makes `node_modules/.bin` absolute and
  // removes a trailing separator, without which the check for the ending would miss both.
  const folders = allowsLocal
    ? [projectFolder, ...searched]
    : searched.filter(folder => !isPackageBinFolder(path.resolve(folder)));
  return folders
    .flatMap(folder => endings.map(ending => path.join(folder, command + ending)))
    .find(file => isExecutableFile(file));
}

function isPackageBinFolder(folder: string): boolean {
  return folder.endsWith(`${path.sep}node_modules${path.sep}.bin`);
}

/**
 * `args` come before what a renderer adds itself: `npx` needs the name of the package ahead of the
 * options for it.
 */
export interface RendererCommand {
  command: string;
  args: readonly string[];
}

/** The program that draws Mermaid diagrams. */
export function findMmdc(env: NodeJS.ProcessEnv): RendererCommand | undefined {
  // A path the user names is taken as it is, even inside `node_modules`. If it can't be run, the
  // search goes on without a message.
  const chosen = env['TARN_CODE_MERMAID_MMD_CLI'];
  if (chosen && isExecutableFile(chosen)) return { command: chosen, args: [] };
  const installed = findExecutable('mmdc', env);
  if (installed) return { command: installed, args: [] };
  // `npx` may download the package, hence a consent of its own. `--yes` answers its question
  // beforehand, because the child gets no input.
  const runner =
    env['TARN_CODE_MERMAID_ALLOW_NPX'] === '1' ? findExecutable('npx', env) : undefined;
  return runner ? { command: runner, args: ['--yes', '@mermaid-js/mermaid-cli'] } : undefined;
}

export type RenderedText = { ok: true; output: string } | { ok: false; error: string };

/** Blocks in colours that look like the picture from afar. */
export async function renderPngWithChafaAsync(
  png: Buffer,
  widthCells: number,
  rows: number,
  chafaPath: string,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<RenderedText> {
  return inRenderFolder(async folder => {
    const file = path.join(folder, 'diagram.png');
    await writeFile(file, png);
    const size = `--size=${widthCells}x${rows}`;
    const args = ['--animate=off', '--format=symbols', '--symbols=block', size, file];
    return runRenderer('chafa', { command: chafaPath, args }, folder, env, signal);
  });
}

export type RenderedPng = { ok: true; png: Buffer } | { ok: false; error: string };

export async function renderMermaidPng(
  source: string,
  { command, args }: RendererCommand,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<RenderedPng> {
  return inRenderFolder(async folder => {
    const input = path.join(folder, 'diagram.mmd');
    const output = path.join(folder, 'diagram.png');
    await writeFile(input, source);
    const options = ['-i', input, '-o', output, '-b', 'white'];
    const renderer = { command, args: [...args, ...options] };
    const result = await runRenderer('mmdc', renderer, folder, env, signal);
    // A program may report success and write no picture. `readFile` then rejects, and
    // `inRenderFolder` turns that into an error result.
    return result.ok ? { ok: true, png: await readFile(output) } : result;
  });
}

/** A folder that only the user can read, gone in any case when the work is done. */
async function inRenderFolder<Result>(
  work: (folder: string) => Promise<Result>,
): Promise<Result | { ok: false; error: string }> {
  let folder: string | undefined;
  try {
    folder = await mkdtemp(path.join(os.tmpdir(), 'tarn-mermaid-'));
    // Without this `await`, `finally` would remove the folder under the running program, and a
    // rejection would get past `catch`.
    return await work(folder);
  } catch (error) {
    return { ok: false, error: getErrorMessage(error) };
  } finally {
    // `folder` is undefined if it could not be created. A failed removal is ignored so that it
    // doesn't replace the result.
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * The first of close, error, timeout and cancellation decides the result; a later `finish` changes
 * nothing, as a promise settles once. If `spawn` itself throws, the promise rejects and
 * `inRenderFolder` catches it.
 */
function runRenderer(
  name: string,
  { command, args }: RendererCommand,
  cwd: string,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<RenderedText> {
  // Windows starts batch files through a shell, and npm installs its commands as such files.
  const needsShell = process.platform === 'win32' && /\.(?:cmd|bat)$/i.test(command);
  const startable = toStartable({ command, args: [...args], needsShell });
  const limit = parsePositiveIntegerEnv(env['TARN_CODE_MERMAID_RENDER_TIMEOUT_MS'], 10_000);
  return new Promise(resolve => {
    const child = spawn(startable.command, startable.args, {
      cwd,
      env: scrubChildEnvironment(env),
      shell: needsShell,
      windowsHide: true,
      stdio: ['ignore', 'pipe', 'pipe'],
      // A group of its own, because `mmdc` starts a browser.
      detached: process.platform !== 'win32',
    });
    let output: RendererOutput = { text: '', truncated: false };
    let errors: RendererOutput = { text: '', truncated: false };
    const stop = () => endGroup(child);
    // A group of its own doesn't get the Ctrl+C typed in the terminal, so stopping it is
    // registered for the exit as well.
    const forget = registerSyncCleanup(stop);
    const timer = setTimeout(() => {
      stop();
      finish({ ok: false, error: `${name} took longer than ${limit} ms.` });
    }, limit);
    const finish = (result: RenderedText) => {
      clearTimeout(timer);
      forget();
      signal?.removeEventListener('abort', cancel);
      resolve(result);
    };
    const cancel = () => {
      stop();
      finish({ ok: false, error: `${name} was cancelled.` });
    };
    // Setting the encoding keeps a character whole when its bytes arrive in two chunks. Both pipes
    // are read on even after the limit, since a full pipe would block the child.
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => {
      output = appendBoundedRendererOutput(output, chunk);
    });
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      errors = appendBoundedRendererOutput(errors, chunk);
    });
    child.on('error', error => finish({ ok: false, error: error.message }));
    // `close` comes after both pipes have ended, unlike `exit`, so the output is complete here.
    child.on('close', status => {
      if (status === 0) finish({ ok: true, output: output.text });
      else
        finish({ ok: false, error: errors.text.trim() || `${name} exited with status ${status}.` });
    });
    // A signal that was aborted earlier sends no further event, so it has to be asked once
    // directly.
    if (signal?.aborted) cancel();
    else signal?.addEventListener('abort', cancel, { once: true });
  });
}

function endGroup(child: ChildProcess): void {
  // No pid means that the start failed. After the end, the number could already belong to another
  // process.
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return;
  try {
    if (process.platform === 'win32') child.kill();
    else process.kill(-child.pid, 'SIGKILL');
  } catch {
    // It has ended by itself in this moment.
  }
}

export interface RendererOutput {
  text: string;
  truncated: boolean;
}

/** Keeps a program that never stops writing from filling the memory. */
export function appendBoundedRendererOutput(output: RendererOutput, chunk: string): RendererOutput {
  // The same object comes back, so the marker stays the last text.
  if (output.truncated) return output;
  const text = output.text + chunk;
  if (text.length <= MAX_RENDERER_OUTPUT_CHARS) return { text, truncated: false };
  // Room for the marker's 19 characters is taken off first: 999,981 characters and the marker make
  // exactly 1,000,000.
  const end = MAX_RENDERER_OUTPUT_CHARS - OUTPUT_TRUNCATION_MARKER.length;
  return { text: text.slice(0, end) + OUTPUT_TRUNCATION_MARKER, truncated: true };
}

const MAX_RENDERER_OUTPUT_CHARS = 1_000_000;
const OUTPUT_TRUNCATION_MARKER = '\n[output truncated]';
