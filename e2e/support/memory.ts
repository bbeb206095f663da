// A process that works on memories while others do, or that measures how long it takes.
import { closeSync, openSync, rmSync } from 'node:fs';
import { loadCliConfig } from '@tarn-code/cli/config/cliConfig';
import { loadSettings } from '@tarn-code/cli/config/settings/settingsLoader';
import { takeDreamLock } from '@tarn-code/core/memory/background/consolidationLock';
import { runManagedRemember } from '@tarn-code/core/memory/background/remember';
import { selectModelCandidateDocuments } from '@tarn-code/core/memory/recall/recallPrompt';
import type { AutoMemoryTopicDocument } from '@tarn-code/core/memory/store/topicDocuments';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';

/**
 * The third argument is a number of rounds for `take-turns`, but a scope for `remember`.
 */
const [task, projectRoot = '', rounds = '1'] = process.argv.slice(2);
switch (task) {
  case 'take-turns': {
    let taken = 0;
    for (let round = 0; round < Number(rounds); round++) {
      const release = await takeDreamLock(projectRoot);
      // A round without the lock is used up and not repeated, so the printed number can be lower
      // than the rounds.
      if (!release) continue;
      taken++;
      // Fails when another process is here too.
      closeSync(openSync(`${projectRoot}/inside`, 'wx'));
      // Giving way while the lock is held lets other work run before the file `inside` is gone.
      await new Promise(resolve => setImmediate(resolve));
      // The file has to go before the lock does, or the next holder would find it and fail.
      rmSync(`${projectRoot}/inside`);
      await release();
    }
    writeStdoutLine(JSON.stringify(taken));
    break;
  }
  case 'hold': {
    writeStdoutLine(JSON.stringify((await takeDreamLock(projectRoot)) !== undefined));
    // The lock is not released here. The process only stays alive for a minute, so that others
    // meet a living holder.
    await new Promise(resolve => setTimeout(resolve, 60_000));
    break;
  }
  case 'remember': {
    // Any other value, also the default `1`, leaves the scope open, and then no options are passed
    // below.
    const scope = rounds === 'user' || rounds === 'project' ? rounds : undefined;
    const config = await loadCliConfig(loadSettings(), {});
    await config.initialize();
    await config.refreshAuth('openai', true);
    const { signal } = new AbortController();
    const fact = 'Ann cuts the releases.';
    // A failure becomes an object with its code alone, so a line is printed in either case.
    const outcome = await runManagedRemember(config, fact, signal, scope && { scope }).catch(
      ({ code }: { code?: string }) => ({ code }),
    );
    writeStdoutLine(JSON.stringify(outcome));
    await config.shutdown();
    break;
  }
  case 'choose': {
    const documents = Array.from({ length: 500 }, (_, index) => createDocument(index));
    const query = 'Please format the parser of the release notes with tabs, as always.';
    const choose = () => selectModelCandidateDocuments(query, documents, ['edit', 'glob'], 5);
    // The first run only warms up and is not timed.
    choose();
    const start = performance.now();
    choose();
    writeStdoutLine(String(performance.now() - start));
  }
}

/**
 * The documents differ only by their number. Document 499 has the latest time, and all share words
 * such as "parser" and "tabs" with the query.
 */
function createDocument(index: number): AutoMemoryTopicDocument {
  const filename = `note-${index}.md`;
  return {
    type: 'feedback',
    filePath: `/memory/${filename}`,
    relativePath: filename,
    filename,
    title: `Note ${index}`,
    description: `When the parser of module ${index} is changed`,
    body: `Use tabs in module ${index}. `.repeat(60),
    mtimeMs: index,
  };
}
