// What a process does with shared files and streams when others do the same or kill it.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWriteFile, atomicWriteJSON } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readExactStatus } from '@tarn-code/core/utils/files/fileStatus';
import { writeLine } from '@tarn-code/core/utils/files/jsonl';
import { isStdoutClosed, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';

const [task, file = '', ...args] = process.argv.slice(2);

switch (task) {
  case 'replace':
    await replaceWithoutEnd();
    break;
  case 'hold':
    await withFileLock(file, async () => {
      writeStdoutLine('ready');
      await once(process.stdin, 'end');
    });
    break;
  case 'count':
    writeStdoutLine('ready');
    for (let round = 0; round < Number(args[0]); round++) {
      await withFileLock(file, async () => {
        await atomicWriteFile(file, String(Number(readFileSync(file, 'utf8')) + 1));
      });
    }
    break;
  case 'edit':
    writeStdoutLine('ready');
    await countByEdits(Number(args[0]));
    break;
  case 'append':
    // Only what is printed counts as recorded.
    for (let n = 0; n < Number(args[1]); n++) {
      await writeLine(file, { id: `${args[0]}-${n}`, padding: 'x'.repeat(n % 500) });
      writeStdoutLine(`${args[0]}-${n}`);
    }
    break;
  case 'talk':
    while (!isStdoutClosed()) {
      writeStdoutLine('x'.repeat(1000));
      await new Promise(setImmediate);
    }
    writeStdoutLine('nobody hears this');
    break;
}

async function replaceWithoutEnd(): Promise<void> {
  for (let version = 0; ; version++) {
    await atomicWriteJSON(file, { version, content: 'x'.repeat(200_000) });
    if (version === 0) writeStdoutLine('ready');
  }
}

/** Each change that the tool calls done makes the number greater by one. */
async function countByEdits(changes: number): Promise<void> {
  // The other tasks are started a hundred times, and would wait for all that a tool loads.
  const { Config } = await import('@tarn-code/core/config/config');
  const { EditTool } = await import('@tarn-code/core/tools/files/editTool');
  const config = new Config({ targetDir: dirname(file), sessionId: String(process.pid) });
  const tool = new EditTool(config);
  const { signal } = new AbortController();
  for (let done = 0; done < changes; ) {
    const status = readExactStatus(file);
    if (status) config.getFileReadCache().recordRead(file, status, { full: true, cacheable: true });
    const text = readFileSync(file, 'utf8');
    const change = { old_string: text, new_string: String(Number(text) + 1) };
    const call = tool.build({ file_path: file, ...change });
    const isDone = await call.execute(signal).then(
      result => !result.error,
      () => false,
    );
    if (isDone) done++;
  }
}
