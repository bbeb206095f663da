import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { atomicWriteFileSync, moveCorruptFileAside } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { findProjectRoot } from '../environment/environmentFiles.ts';

/** What the user has allowed and refused to single projects, in a file beside the trusted folders. */
export class ProjectAnswers {
  private readonly fileName: string;
  /** What counts also where nothing can be saved. */
  private readonly ofSession = new Map<string, boolean>();

  constructor(fileName: string) {
    this.fileName = fileName;
  }

  getPath(): string {
    return join(Storage.getGlobalTarnDir(), this.fileName);
  }

  /** Nothing when the user hasn't been asked. */
  get(folder: string, subject: string): boolean | undefined {
    const root = findProjectRoot(folder);
    const answer =
      this.ofSession.get(`${root}\n${subject}`) ?? toRecord(this.readAll()?.[root])[subject];
    return typeof answer === 'boolean' ? answer : undefined;
  }

  keep(folder: string, subject: string, isAllowed: boolean): void {
    const root = findProjectRoot(folder);
    this.ofSession.set(`${root}\n${subject}`, isAllowed);
    const path = this.getPath();
    withFileLockSync(path, () => {
      const all = this.readAll();
      // Its answers count no more, but the user can still look them up.
      if (!all && existsSync(path)) moveCorruptFileAside(path);
      const answers = { ...all, [root]: { ...toRecord(all?.[root]), [subject]: isAllowed } };
      const text = `${JSON.stringify(answers, null, 2)}\n`;
      atomicWriteFileSync(path, text, { mode: 0o600, forceMode: true, flush: true });
    });
  }

  /** Nothing when there is no file, and for a damaged one. */
  private readAll(): Record<string, unknown> | undefined {
    const all = parseJson(readTextIfPresent(this.getPath()) ?? '');
    return isRecord(all) ? all : undefined;
  }
}

function toRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}
