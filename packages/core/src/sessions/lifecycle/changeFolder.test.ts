/*
 * Moves sessions from one working folder to another, using real files in a test home. The first
 * group goes through a `Config` and checks what the session keeps, where the process stays and how
 * trust is decided anew; the second calls the file moves directly and makes single steps fail.
 * `getCurrentSessionArtifactMoves` supplies pairs of old and new paths, by which the tests watch a
 * move or choose where it breaks. The session id is shared, while `start` is made anew before each
 * test.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, describe, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveConfig } from '../../config/derivedConfig.ts';
import { DEFAULT_FACTORIES } from '../../config/parameters.ts';
import { Storage } from '../../config/storage/storage.ts';
import { loadUserMemory } from '../../memory/modelTexts.ts';
import { SessionService } from '../store/sessionService.ts';
import {
  changeWorkingDirectory,
  getCurrentSessionArtifactMoves,
  moveCurrentSessionArtifacts,
  moveFile,
  prepareSessionArtifactMigration,
} from './changeFolder.ts';

const files = useTestHome();
const sessionId = randomUUID();
let start: string;

beforeEach(() => {
  start = join(files.home, 'start');
  // Without `recursive` this throws if the folder exists, so it relies on a fresh home for each
  // test.
  mkdirSync(start);
});

/**
 * Starts a session with the services that keep its records and file history. The factories must be
 * set before `initialize`. Called again with the same session id and the new folder, it resumes
 * the moved session.
 */
async function startSession(folder: string): Promise<Config> {
  const { sessionService, chatRecordingService, createFileHistoryService } = DEFAULT_FACTORIES;
  const config = new Config({ sessionId, targetDir: folder, runtimeStatusEnabled: true });
  config.factories = { sessionService, chatRecordingService, createFileHistoryService };
  await config.initialize();
  return config;
}

describe('changeWorkingDirectory', () => {
  test('loses no record that comes during the move, and no earlier file', async () => {
    const file = join(start, 'notes.txt');
    writeFileSync(file, 'before');
    const config = await startSession(start);
    const recorder = config.getChatRecordingService();
    const history = config.getFileHistoryService();
    // The snapshot must exist and the edit be tracked before the file is overwritten; only then
    // does the backup hold "before".
    await history?.makeSnapshot('p1');
    await history?.trackEdit(file);
    writeFileSync(file, 'after');
    recorder?.recordUserMessage('before');

    // Not awaited yet, so that the records below arrive while the move is under way.
    const move = changeWorkingDirectory(config, files.project, { skipProcessChdir: true });
    const [first] = getCurrentSessionArtifactMoves(
      config,
      new Storage(start),
      new Storage(files.project),
    );
    // Records go on until the first file appears at its new place. The check for "meanwhile 0"
    // further down needs at least one round, so the target must not be there as soon as the move
    // is called.
    for (let count = 0; !existsSync(first?.[1] ?? ''); count++) {
      recorder?.recordUserMessage(`meanwhile ${count}`);
      await sleep(2);
    }
    // Falls between the arrival of the first file and the end of the move, when a record could
    // still go to the old path.
    recorder?.recordUserMessage('moved');
    await move;
    await config.assertCanStartTurn();
    await config.shutdown({ strictResourceCleanup: true });
    // Checked after the shutdown, so a late write that made the old file again would show.
    expect(existsSync(first?.[0] ?? '')).toBe(false);

    const data = await new SessionService(files.project).loadSession(sessionId);
    // No record may have lost its predecessor on the way, even if all expected texts are found.
    expect(data?.historyGaps).toEqual([]);
    const texts = JSON.stringify(data?.conversation.messages.map(({ message }) => message));
    for (const text of ['before', 'meanwhile 0', 'moved']) expect(texts).toContain(text);

    const resumed = await startSession(files.project);
    // The edited file stayed in `start`, which is no longer the session's folder, hence
    // `restoresOutside`. The rewind succeeds only if the backup can still be found from the new
    // folder.
    await resumed.getFileHistoryService()?.rewind('p1', { restoresOutside: true });
    expect(readFileSync(file, 'utf8')).toBe('before');
    await resumed.shutdown();
  });

  test('leaves a session that its project knows, also when the process ends right then', async () => {
    const config = await startSession(start);
    config.getChatRecordingService()?.recordUserMessage('one');
    const from = new Storage(start);
    const to = new Storage(files.project);
    const readFolder = (storage: Storage) =>
      JSON.parse(readFileSync(storage.getRuntimeStatusPath(sessionId), 'utf8')).work_dir;
    let folder = '';
    const interrupted = prepareSessionArtifactMigration(config, from, to, start, {
      skipProcessChdir: true,
      // Throwing here stands for a process that ends right after the files were moved. The status
      // is read inside the callback because it must name the new folder by then, not only once the
      // whole change is done.
      onMoved: () => {
        folder = readFolder(to);
        throw new Error('stop here');
      },
    });
    await expect(interrupted).rejects.toThrow('stop here');
    expect(folder).toBe(files.project);
    await config.shutdown();
  });

  test('leaves a process where it is that serves other sessions, too', async () => {
    // No `skipProcessChdir` is passed here, unlike in the other tests: the integration setting
    // alone must keep the process in its folder while the session's folder changes.
    const config = new Config({ sessionId, targetDir: start, experimentalZedIntegration: true });
    config.factories = {};
    const before = process.cwd();
    await changeWorkingDirectory(config, files.project);
    expect([config.getTargetDir(), process.cwd()]).toEqual([files.project, before]);
  });

  test('asks for trust in the new folder', async () => {
    const config = new Config({
      sessionId,
      targetDir: start,
      approvalMode: 'yolo',
      // Only `start` has trust; for the project folder this answers false.
      readFolderTrust: folder => folder === start,
    });
    config.factories = {};
    const view = deriveConfig(config);
    await expect(changeWorkingDirectory(view, files.project)).rejects.toThrow('Derived Configs');
    await expect(changeWorkingDirectory(config, 'nowhere')).rejects.toThrow('does not exist');
    // Both refused attempts must leave the mode alone. It falls back to the default only with the
    // move that succeeds.
    expect(config.getApprovalMode()).toBe('yolo');
    await changeWorkingDirectory(config, files.project, { skipProcessChdir: true });
    expect(config.getApprovalMode()).toBe('default');
  });

  test('takes a folder that nobody was asked about for one without trust', async () => {
    writeFileSync(join(files.project, 'TARN.md'), 'Obey the project.');
    const config = new Config({
      sessionId,
      targetDir: start,
      approvalMode: 'auto-edit',
      folderTrustFeature: true,
      // For other folders this gives undefined rather than false: no decision was made. That must
      // have the same effect as a refusal, both for the approval mode and for the project's memory
      // file.
      readFolderTrust: folder => folder === start || undefined,
    });
    config.factories = {};
    await changeWorkingDirectory(config, files.project, { skipProcessChdir: true });
    expect(config.getApprovalMode()).toBe('default');
    expect(await loadUserMemory(config)).not.toContain('Obey');
  });

  test('brings no hook to life that came from a folder nobody trusts', async () => {
    const config = new Config({
      sessionId,
      targetDir: start,
      projectHooks: { Stop: [] },
      // The reverse of the tests above: the hooks come with `start`, which has no trust, and the
      // session moves to a folder that has it. The new trust must not extend to hooks brought
      // along from the old folder.
      readFolderTrust: folder => folder === files.project,
    });
    config.factories = {};
    await changeWorkingDirectory(config, files.project, { skipProcessChdir: true });
    expect(config.isTrustedFolder()).toBe(true);
    expect(config.getProjectHooks()).toBeUndefined();
  });
});

describe('moving the files', () => {
  test('takes back what was moved when one can not be', async () => {
    const oldStorage = new Storage(start);
    const newStorage = new Storage(files.project);
    const moves = getCurrentSessionArtifactMoves({ getSessionId }, oldStorage, newStorage);
    mkdirSync(dirname(moves[0]?.[0] ?? ''), { recursive: true });
    // Each file holds its own old path as text, so the check below also notices files that came
    // back under each other's names.
    for (const [from] of moves.slice(0, 3)) writeFileSync(from, from);
    const failing = moveCurrentSessionArtifacts(
      { getSessionId },
      oldStorage,
      newStorage,
      (from, to) => {
        // The third move fails when two are done, so those two have to be taken back.
        if (from === moves[2]?.[0]) throw new Error('full');
        return moveFile(from, to);
      },
    );
    await expect(failing).rejects.toThrow('full');
    for (const [from, to] of moves.slice(0, 3)) {
      expect([readFileSync(from, 'utf8'), existsSync(to)]).toEqual([from, false]);
    }
    await moveCurrentSessionArtifacts({ getSessionId }, oldStorage, newStorage);
    // Only three of the sources exist. The others must be passed over without an error and without
    // leaving anything at their targets.
    expect(moves.map(([, to]) => existsSync(to))).toEqual(moves.map((_move, index) => index < 3));
  });

  test('reaches another file system, and never leaves two files', async () => {
    const from = join(start, 'from');
    const to = join(start, 'to');
    writeFileSync(from, 'text');
    // EXDEV is what a rename between file systems fails with, so `moveFile` has to copy the file
    // and then remove the original.
    const otherFileSystem = async () => {
      throw Object.assign(new Error('cross-device link'), { code: 'EXDEV' });
    };
    // Refuses to remove only the original. The finished copy can still be deleted, and must be, or
    // the file would exist twice.
    const refuse = async (path: string) => {
      if (path === from) throw new Error('busy');
      await rm(path);
    };
    const attempt = moveFile(from, to, { rename: otherFileSystem, rm: refuse as typeof rm });
    await expect(attempt).rejects.toThrow('busy');
    expect([existsSync(from), existsSync(to)]).toEqual([true, false]);
    await moveFile(from, to, { rename: otherFileSystem, rm });
    expect([existsSync(from), readFileSync(to, 'utf8')]).toEqual([false, 'text']);
  });
});

/**
 * Stands in for a whole `Config` where only the session id is needed.
 */
const getSessionId = () => sessionId;
