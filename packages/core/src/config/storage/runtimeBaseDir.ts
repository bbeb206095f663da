import { runtimeBaseContext } from '../../runtime/asyncContexts.ts';
import { resolvePath, resolveTarnHome } from './homeFolder.ts';

/** The directory below which all runtime output lies: logs, temporary files, session data. */
export function getRuntimeBaseDir(): string {
  const context = runtimeBaseContext.getStore();
  if (context?.pinned) return context.dir ?? resolveTarnHome();
  const variable = process.env['TARN_RUNTIME_DIR'];
  if (variable) return resolveRuntimeBaseDir(variable) ?? resolveTarnHome();
  if (context) return context.dir ?? resolveTarnHome();
  return processWideBase ?? resolveTarnHome();
}

let processWideBase: string | undefined;

export function setRuntimeBaseDir(dir: string | undefined): void {
  processWideBase = dir === undefined ? undefined : resolvePath(dir);
}

/** Reads the text of `TARN_RUNTIME_DIR`. */
export function resolveRuntimeBaseDir(text: string): string | undefined {
  return text.trim() ? resolvePath(text.trim()) : undefined;
}

/** Everything `fn` starts, also what goes on later, finds its runtime files below `dir`. */
export function runWithResolvedRuntimeBaseDir<T>(dir: string | undefined, fn: () => T): T {
  return runtimeBaseContext.run({ dir, pinned: true }, fn);
}

/** The same for a directory as it was configured; a relative one starts at `workingDir`. */
export function runWithRuntimeBaseDir<T>(
  dir: string | undefined,
  workingDir: string | undefined,
  fn: () => T,
): T {
  const resolved = dir?.trim() ? resolvePath(dir.trim(), workingDir) : undefined;
  return runWithResolvedRuntimeBaseDir(resolved, fn);
}
