/*
 * Keeps loops as an array in one JSON file, which is read anew for each call, so nothing is cached
 * between calls. Reading gives only entries that pass `isChannelLoop`, while writing passes the
 * others through unchanged. Both `create` and `update` go through `change`, which reads and writes
 * under a file lock.
 */
import { randomInt } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { withFileLock } from '@tarn-code/core/utils/files/fileLock';
import { readMember } from '@tarn-code/core/utils/json/members';
import { readJsonFile, writeJsonFile } from '../state/jsonFile.ts';
import { type ChannelLoop, isChannelLoop } from './loopRecord.ts';

export type NewLoop = Pick<
  ChannelLoop,
  'channelName' | 'target' | 'cwd' | 'cron' | 'prompt' | 'recurring' | 'createdBy' | 'label'
>;
/** A field that is absent in it stays; one that is undefined is taken out. */
export type LoopPatch = { [Name in keyof ChannelLoop]?: ChannelLoop[Name] | undefined };

/** The loops of a workspace. What a later version has written stays as it is. */
export class ChannelLoopStore {
  private readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  list(): ChannelLoop[] {
    return this.read().filter(isChannelLoop);
  }

  find(id: string): ChannelLoop | undefined {
    return this.list().find(loop => loop.id === id);
  }

  async create(input: NewLoop): Promise<ChannelLoop> {
    const loop: ChannelLoop = {
      ...input,
      id: makeId(),
      enabled: true,
      createdAt: new Date().toISOString(),
      consecutiveFailures: 0,
    };
    await this.change(stored => [...stored, loop]);
    return loop;
  }

  async update(id: string, patch: LoopPatch): Promise<void> {
    await this.change(stored =>
      stored.map(each =>
        isChannelLoop(each) && readMember(each, 'id') === id ? { ...each, ...patch } : each,
      ),
    );
  }

  private read(): unknown[] {
    const stored = readJsonFile(this.path);
    return Array.isArray(stored) ? stored : [];
  }

  private async change(run: (stored: unknown[]) => unknown[]): Promise<void> {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    // The read stands inside the lock. Done before it, two writers could start from the same
    // array, and the later one would wipe out what the earlier one had added.
    await withFileLock(this.path, () => writeJsonFile(this.path, run(this.read())));
  }
}

function makeId(): string {
  return Array.from({ length: 8 }, () => ID_ALPHABET[randomInt(ID_ALPHABET.length)]).join('');
}

/**
 * It lacks i, l, o, 0 and 1, which are easily mixed up when somebody types an id. Eight places of
 * 31 characters give about 850 billion ids.
 */
const ID_ALPHABET = 'abcdefghjkmnpqrstuvwxyz23456789';
