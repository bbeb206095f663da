/** What the model knows of files after a command that it has run. */
import { stat } from 'node:fs/promises';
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
): Promise<(hasOutput: boolean) => Promise<void>> {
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
  return async hasOutput => {
    if (hasOutput) await noteGlimpsedFiles(session, shown);
    for (const file of own) {
      const status = await readStatus(file);
      if (!status?.isFile() || cache.check(status).state === 'fresh') continue;
      cache.recordRead(file, status, { full: false, cacheable: false });
    }
  };
}
