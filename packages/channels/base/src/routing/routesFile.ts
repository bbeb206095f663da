/*
 * Stores the router's map from routing keys to sessions as one JSON object, so that a service
 * started again can load the sessions its chats had. SessionRouter reads it once when it is built,
 * and writes the whole map again when a route is added or dropped. A file that can't be read or
 * written is reported on stderr, and the router goes on with an empty map or with what it has in
 * memory.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { atomicWriteFileSync, moveCorruptFileAside } from '@tarn-code/core/utils/files/atomicWrite';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { isSessionTarget, type SessionTarget } from './sessionTarget.ts';

/** Which session a conversation has. */
export interface Route {
  sessionId: string;
  target: SessionTarget;
  cwd: string;
}

/** The routes of a service on the disk. Without them each crash would make the agent forget its chats. */
export class RoutesFile {
  private readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Work goes on without the file. */
  write(routes: ReadonlyMap<string, Route>): void {
    try {
      mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
      // An object keeps such keys in the order of the map, since each holds a colon and none
      // counts as an array index. So the routes used last still stand last when they are read
      // back.
      const text = `${JSON.stringify(Object.fromEntries(routes), null, 2)}\n`;
      atomicWriteFileSync(this.path, text, { mode: 0o600 });
    } catch (error) {
      this.log('Failed to persist routes at', getErrorMessage(error));
    }
  }

  read(): Map<string, Route> {
    if (!existsSync(this.path)) return new Map();
    let stored: unknown;
    try {
      stored = JSON.parse(readFileSync(this.path, 'utf8'));
    } catch (error) {
      return this.giveUp('Corrupted persist file at', getErrorMessage(error));
    }
    if (!isRecord(stored)) return this.giveUp('Invalid route store at', 'expected an object');
    // Entries are judged one by one: a malformed one is dropped, and the others still load.
    return new Map(
      Object.entries(stored).flatMap(([key, entry]) => (isRoute(entry) ? [[key, entry]] : [])),
    );
  }

  remove(): void {
    rmSync(this.path, { force: true });
  }

  private giveUp(problem: string, reason: string): Map<string, Route> {
    try {
      moveCorruptFileAside(this.path);
    } catch {
      // The next write replaces it.
    }
    this.log(problem, reason);
    return new Map();
  }

  private log(problem: string, reason: string): void {
    writeStderrLineSafe(
      `[SessionRouter] ${problem} ${sanitizeLogText(this.path, 1024)}: ${sanitizeLogText(reason, 512)}`,
    );
  }
}

function isRoute(value: unknown): value is Route {
  if (!isRecord(value)) return false;
  const { sessionId, target, cwd } = value;
  // An empty session id or folder makes a route unusable, while isSessionTarget lets empty texts
  // pass.
  const areTexts = [sessionId, cwd].every(each => typeof each === 'string' && each !== '');
  return areTexts && isSessionTarget(target);
}
