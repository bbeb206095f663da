/** What the model knows of files after a command that it has run. */
import { readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { noteGlimpsedFiles, type ReadingSession } from '../../files/glimpsedFiles.ts';
import { findGitRoot } from '../../git/gitFolders.ts';
import {
  extractShellOperationsAcrossCommand,
  type ShellVirtualOp,
} from '../../permissions/shellOperations/extract.ts';
import { expandWildcards } from '../../permissions/wildcardExpansion.ts';
import { isWithinRoot } from '../../utils/paths/pathContainment.ts';

/**
 * Called before the command runs; the function that it gives, afterwards. What `cat` and its like have
 * shown can be changed without another look, and so can what `sed -i` or a redirection has written: that
 * was the agent itself, unless others had changed the file before.
 */
export async function followFiles(
  session: ReadingSession,
  command: string,
  directory: string,
): Promise<(shownOutput: string) => Promise<void>> {
  if (session.getFileReadCacheDisabled()) return async () => {};
  const cache = session.getFileReadCache();
  const operations = extractShellOperationsAcrossCommand(command, directory);
  const written = operations.flatMap(({ virtualTool, filePath }) =>
    filePath && (virtualTool === 'edit' || virtualTool === 'write_file') ? [filePath] : [],
  );
  const readStatus = (file: string) => stat(file, { bigint: true }).catch(() => undefined);
  const own: string[] = [];
  for (const file of written) {
    const status = await readStatus(file);
    if (!status || cache.check(status).state !== 'stale') own.push(file);
  }
  return async shownOutput => {
    if (shownOutput) await noteShownFiles(session, command, operations, directory, shownOutput);
    for (const file of own) {
      const status = await readStatus(file);
      if (!status?.isFile() || cache.check(status).state === 'fresh') continue;
      cache.recordRead(file, status, { full: false, cacheable: false });
    }
  };
}

/** The same for a command of a resumed conversation. Only a file that is still as it was shown counts. */
export async function restoreShownFiles(
  session: ReadingSession,
  command: string,
  directory: string,
  output: string,
): Promise<void> {
  const operations = extractShellOperationsAcrossCommand(command, directory);
  await noteShownFiles(session, command, operations, directory, output, true);
}

async function noteShownFiles(
  session: ReadingSession,
  command: string,
  operations: readonly ShellVirtualOp[],
  directory: string,
  output: string,
  onlyWhole = false,
): Promise<void> {
  const shown = operations.filter(it => it.showsContent);
  const named = shown.flatMap(it => (it.filePath && !it.hasWildcards ? [it.filePath] : []));
  const found = new Set([
    ...shown.filter(it => it.hasWildcards).flatMap(findFiles),
    ...shown.filter(it => it.reachesBelow).flatMap(it => findNamedFiles(it, directory, output)),
    ...(showsChanges(command) ? findChangedFiles(directory, output) : []),
  ]);
  const text = toLines(output);
  const lines = new Set(text.split('\n').flatMap(readShownLine));
  if (!onlyWhole) await noteGlimpsedFiles(session, named);
  for (const file of [...new Set([...named, ...found])].slice(0, MAX_FILES)) {
    const status = await stat(file, { bigint: true }).catch(() => undefined);
    if (!status?.isFile() || status.size > MAX_SIZE) continue;
    const content = toLines(await readFile(file, 'utf8').catch(() => ''));
    if (content.trim() && text.includes(content)) {
      session.getFileReadCache().recordRead(file, status, { full: true, cacheable: false });
      continue;
    }
    if (onlyWhole || !found.has(file)) continue;
    // Of `cat src/* | head`, the last files are not seen.
    const isSeen = content.split('\n').some(line => isTelling(line) && lines.has(line));
    if (isSeen) await noteGlimpsedFiles(session, [file]);
  }
}

function findFiles(operation: ShellVirtualOp): string[] {
  return (expandWildcards(operation) ?? []).flatMap(({ filePath }) => filePath ?? []);
}

/** `grep -rn` puts the name in front of each line, as in `src/main.ts:12:import fs`, and `rg` above them. */
function findNamedFiles({ filePath = '' }: ShellVirtualOp, cwd: string, output: string): string[] {
  const names = new Set([...output.matchAll(NAME)].map(([, name = '']) => name));
  const folders = new Set([cwd, filePath, path.dirname(filePath)]);
  return [...names]
    .flatMap(name => [...folders].map(folder => path.resolve(folder, name)))
    .filter(file => isWithinRoot(file, filePath));
}

function showsChanges(command: string): boolean {
  return /\bgit\s/.test(command) && /\b(?:diff|show|log)\b/.test(command);
}

/** `+++ b/src/main.ts` stands above the changes of a file, and begins at the root of the repository. */
function findChangedFiles(directory: string, output: string): string[] {
  const root = findGitRoot(directory);
  if (!root) return [];
  return [...output.matchAll(/^\+\+\+ b\/(.*\S)/gm)]
    .map(([, name = '']) => path.resolve(root, name))
    .filter(file => isWithinRoot(file, root));
}

const NAME = /^([^\s:][^\s:]*?)(?:-\d+-|:|\s*$)/gm;

/** The line of the file, whatever stands in front of it. */
function readShownLine(line: string): string[] {
  const [, numbered = line] = /^(?:[^\s:]+?[:-])?\d+[:-](.*)/.exec(line) ?? [];
  // Between the changes of a merge, `++<<<<<<< HEAD`, each side has a column.
  const changed = /^[+ ]/.test(line) ? [line.slice(1), line.slice(2)] : [];
  return [line, numbered, line.replace(/^[^\s:]+:/, ''), ...changed];
}

/** Not a bracket alone, which many files have. */
function isTelling(line: string): boolean {
  return /\w{3}/.test(line);
}

/** A terminal changes the ends of lines, and the last one is left out. */
function toLines(text: string): string {
  return `\n${text.replace(/(?<![^\S\n])[^\S\n]+(?=\n|$)/g, '').trimEnd()}\n`;
}

const MAX_FILES = 300;
const MAX_SIZE = 300_000;
