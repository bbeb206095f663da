/** Files that no output of an allowed command fills unasked. */
import { lstatSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { isAutoModeProtectedWritePath } from './autoMode/protectedWrites.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';
import { expandWildcards } from './wildcardExpansion.ts';

/**
 * Who allowed `git log *` did not give away what he has written: `git log > src/main.ts`. New files and the
 * logs of earlier runs are free.
 */
export function replacesWork(line: string, cwd: string): boolean {
  return extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ isOutput }) => isOutput)
    .flatMap(operation => expandWildcards({ ...operation, cwdUnknown: false }) ?? [operation])
    .some(({ filePath = '' }) => !OWN_OUTPUT.test(filePath) && hasText(filePath));
}

const OWN_OUTPUT = /\.(?:log|out|tmp)$/;

function hasText(path: string): boolean {
  try {
    const status = statSync(path, { throwIfNoEntry: false });
    return status?.isFile() === true && status.size > 0;
  } catch {
    return false;
  }
}

/**
 * Files that only the line itself fills: `make > /tmp/log; tail /tmp/log` shows no more than `make | tail`.
 * One that is there already may keep its text, as when the shell may not write to it.
 */
export function findNewOutputs(line: string, cwd: string): ReadonlySet<string> {
  const outputs = new Set<string>();
  const others = new Set<string>();
  for (const operation of extractShellOperationsAcrossCommand(line, cwd)) {
    const { virtualTool, filePath, isOutput, hasWildcards, cwdUnknown } = operation;
    if (!filePath || (virtualTool !== 'edit' && virtualTool !== 'write_file')) continue;
    const isOwn = isOutput && !hasWildcards && !cwdUnknown && !isThere(filePath);
    (isOwn ? outputs : others).add(filePath);
  }
  // `cp` and `ln` may put anything there.
  return others.size > 0 ? new Set() : outputs;
}

function isThere(filePath: string): boolean {
  try {
    return lstatSync(filePath, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return true;
  }
}

/**
 * Who allowed `git log` or `cp` did not allow to fill `~/.bashrc` with it. Only what a command prints
 * may also go to a file whose name can't be known.
 */
export function fillsProtectedFile(line: string, cwd: string): boolean {
  return extractShellOperationsAcrossCommand(line, cwd)
    .filter(({ virtualTool }) => virtualTool === 'edit' || virtualTool === 'write_file')
    .flatMap(operation => expandWildcards(operation) ?? [operation])
    .some(
      ({ filePath = '', hasWildcards, isOutput, namedLike }) =>
        isAutoModeProtectedWritePath(filePath) ||
        findNames(namedLike).some(name => isAutoModeProtectedWritePath(`${filePath}/${name}`)) ||
        (isOutput && hasWildcards && COMPUTED_NAME.test(filePath)),
    );
}

function findNames(filePath: string | undefined): string[] {
  if (filePath === undefined) return [];
  const found = expandWildcards({ virtualTool: 'list_directory', filePath, hasWildcards: true });
  return (found ?? []).map(it => basename(it.filePath ?? ''));
}

/** The line may make `.profile` of it. With an ending such as `.log`, it is nothing of that kind. */
const COMPUTED_NAME = /\/(?:\*|\.[^/]*\*)[^/.]*$/;
