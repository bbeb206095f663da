/*
 * Compares which paths two configs may open without a question, one of the owner and one whose
 * session source is a chat. Both share one session id and project, so the source type alone makes
 * the difference. The paths come in pairs where possible: one that carries this session's id, and
 * its twin from another session.
 */
import { mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { Config } from '../config/config.ts';
import { Storage } from '../config/storage/storage.ts';
import { CHAT_SOURCE_TYPE } from '../sessions/worksForChat.ts';
import { isInOwnFolder } from './ownFolders.ts';
import { getChatFolder, noteOutputFile } from './sessionFiles.ts';

const home = useTestHome();

test('a session of a chat looks only into what is its own', () => {
  const sessionId = '0a1b2c3d-0000-4000-8000-000000000001';
  const options = { targetDir: home.project, interactive: false, sessionId };
  const ofOwner = new Config(options);
  const ofChat = new Config({ ...options, sessionSourceType: CHAT_SOURCE_TYPE });
  const storage = ofChat.getStorage();
  const saved = (name: string) => join(storage.getProjectTempDir(), 'tool-results', name);
  // Outputs of tools share one folder, so a chat's own are told apart by being noted; other.output
  // is left out on purpose.
  noteOutputFile(ofChat, saved('own.output'));
  const own = [
    saved('own.output'),
    join(getChatFolder(sessionId), 'letter.txt'),
    join(storage.getProjectDir(), 'attachments', `session-${sessionId}`, 'a.txt'),
    join(storage.getProjectDir(), 'subagents', sessionId, 'agent.jsonl'),
  ];
  const others = [
    saved('other.output'),
    join(getChatFolder('another'), 'letter.txt'),
    join(storage.getProjectDir(), 'attachments', 'session-another', 'a.txt'),
    join(storage.getProjectDir(), 'subagents', 'another', 'agent.jsonl'),
    join(Storage.getMemoriesDir(), 'MEMORY.md'),
    join(Storage.getPlansDir(), 'another.md'),
  ];
  // Just the parent folders are made; the files themselves need not exist for the answer.
  for (const path of [...own, ...others]) mkdirSync(dirname(path), { recursive: true });
  const listOpen = (config: Config) => [...own, ...others].filter(it => isInOwnFolder(config, it));
  // The filter keeps the order of its input, so plain equality is enough here.
  expect(listOpen(ofChat)).toEqual(own);
  expect(listOpen(ofOwner)).toEqual([...own, ...others]);
});
