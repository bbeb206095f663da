import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { readJsonFile, writeJsonFile } from './jsonFile.ts';

/** Up to where an adapter has read its platform. */
export class CursorStore<Cursor> {
  private readonly path: string;
  private readonly validate: (stored: unknown) => Cursor | undefined;

  constructor(path: string, validate: (stored: unknown) => Cursor | undefined) {
    this.path = path;
    this.validate = validate;
  }

  /** Nothing at a first start, and when the file can't be used. */
  read(): Cursor | undefined {
    try {
      return this.validate(readJsonFile(this.path));
    } catch (error) {
      writeStderrLineSafe(`[Channel] begins anew: ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  write(cursor: Cursor): void {
    writeJsonFile(this.path, cursor);
  }
}
