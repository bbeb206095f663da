/** Files outside of the project that belong to one session, and to no other one. */
import { join } from 'node:path';
import { keepForSession } from '../config/sessionState.ts';
import { Storage } from '../config/storage/storage.ts';

const outputsOf = keepForSession(() => new Set<string>());

/** A file into which the session has written what was too long for the model. */
export function noteOutputFile(config: object, path: string): void {
  outputsOf(config).add(path);
}

export function getOutputFiles(config: object): ReadonlySet<string> {
  return outputsOf(config);
}

/** Holds what the members of a chat have sent into the session. */
export function getChatFolder(sessionId: string): string {
  return join(Storage.getGlobalTempDir(), 'chat-files', sessionId.replace(/[^\w-]/g, '_'));
}
