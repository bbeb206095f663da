/** Does with stored sessions what no command does yet: `node sessions.mjs <task> <arguments>`. */
import { appendFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { Logger } from '@tarn-code/core/sessions/messageLog';
import { getCursorHmacKey } from '@tarn-code/core/sessions/reader/transcriptCursor';
import { SessionService } from '@tarn-code/core/sessions/store/sessionService';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';

const [task, id = '', argument = ''] = process.argv.slice(2);
const storage = new Storage(process.cwd());

switch (task) {
  /** Goes back to a turn and ends. */
  case 'rewind': {
    const config = await openSession();
    await config.getChatRecordingService()?.rewindToTurn(Number(argument));
    await config.shutdown();
    break;
  }
  /** Brings the files back to how they were before a prompt. */
  case 'rewind-files': {
    const config = await openSession();
    await config.getFileHistoryService()?.rewind?.(`${id}########${argument}`);
    await config.shutdown();
    break;
  }
  /** Talks for a while, as somebody at a terminal does. */
  case 'talk': {
    const config = await openSession();
    await config.refreshAuth('openai', true);
    for (const [turn, text] of argument.split(' ').entries()) {
      const options = { kind: 'prompt', promptId: `${id}########${turn}` } as const;
      const { signal } = new AbortController();
      for await (const _ of config.getLlmClient()?.sendMessageStream(text, signal, options) ?? []);
    }
    while (!config.getChatRecordingService()?.getCustomTitle()) await sleep(10);
    await config.shutdown();
    break;
  }
  /** Reads a transcript from its end while it grows. */
  case 'page': {
    const reader = new SessionService(process.cwd()).transcriptReader;
    const path = reader.getSessionFilePath(id);
    const ids: string[] = [];
    const firstTypes = new Set<string | undefined>();
    let page = await reader.readPage(id, { direction: 'backward', limit: 500 });
    for (;;) {
      ids.unshift(...page.records.map(({ uuid }) => uuid));
      firstTypes.add(page.records[0]?.type);
      if (!page.nextCursorState) break;
      appendFileSync(path, `${argument}\n`);
      const cursor = await reader.encodeCursor(page.nextCursorState);
      page = await reader.readPage(id, { cursor, limit: 500 });
    }
    const memory = process.resourceUsage().maxRSS * 1024;
    writeStdoutLine(JSON.stringify({ ids, firstTypes: [...firstTypes], memory }));
    break;
  }
  /** Lists all sessions until it is killed. */
  case 'watch': {
    const service = new SessionService(process.cwd());
    for (;;) {
      const found: string[][] = [];
      for (const archiveState of ['active', 'archived'] as const) {
        const { items } = await service.listSessions({ size: 1000, archiveState });
        found.push(items.map(({ sessionId }) => sessionId));
      }
      writeStdoutLine(JSON.stringify(found));
      // Without a pause it would hold up the program that it watches.
      await sleep(10);
    }
  }
  case 'fork':
    writeStdoutLine(JSON.stringify(await new SessionService(process.cwd()).forkSession(id)));
    break;
  case 'remove':
    writeStdoutLine(String(await new SessionService(process.cwd()).removeSession(id)));
    break;
  case 'log': {
    const log = new Logger(id, storage);
    await log.initialize();
    for (let n = 0; n < Number(argument); n++) await log.logMessage('user', `${id} ${n}`);
    break;
  }
  case 'key':
    writeStdoutLine((await getCursorHmacKey(storage)).toString('hex'));
    break;
}

async function openSession() {
  // The other tasks start in a third of the time without the engine.
  const { loadCliConfig } = await import('@tarn-code/cli/config/cliConfig');
  const { loadSettings } = await import('@tarn-code/cli/config/settings/settingsLoader');
  const parameters = { interactive: true } as const;
  const options = task === 'talk' ? { sessionId: id } : { resume: id };
  const config = await loadCliConfig(loadSettings(), options, { parameters });
  await config.initialize();
  return config;
}
