/** What the model knows of files after a command that it has run. */
import type { BigIntStats } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { noteGlimpsedFiles, type ReadingSession } from '../../files/glimpsedFiles.ts';
import { extractShellOperationsAcrossCommand } from '../../permissions/shellOperations/extract.ts';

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
  const shown = operations.flatMap(it => (it.showsContent && it.filePath ? [it.filePath] : []));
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
    if (shownOutput) await noteGlimpsedFiles(session, shown);
    const [file, ...others] = new Set(shown);
    const status = file && others.length === 0 ? await readStatus(file) : undefined;
    if (file && status && (await isWholeFile(file, status, shownOutput))) {
      cache.recordRead(file, status, { full: true, cacheable: false });
    }
    for (const file of own) {
      const status = await readStatus(file);
      if (!status?.isFile() || cache.check(status).state === 'fresh') continue;
      cache.recordRead(file, status, { full: false, cacheable: false });
    }
  };
}

/** As after `cat`. A terminal changes the ends of lines, and the last one is left out. */
async function isWholeFile(file: string, status: BigIntStats, output: string): Promise<boolean> {
  if (!output || !status.isFile() || Number(status.size) > output.length * 4 + 100) return false;
  const text = await readFile(file, 'utf8').catch(() => undefined);
  return text !== undefined && withoutLineEnds(text) === withoutLineEnds(output);
}

function withoutLineEnds(text: string): string {
  return text.replace(/[^\S\n]+(?=\n|$)/g, '').trimEnd();
}
