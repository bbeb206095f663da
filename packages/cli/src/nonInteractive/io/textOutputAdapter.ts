import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { BaseJsonOutputAdapter, type ResultOptions } from './baseJsonOutputAdapter.ts';

/** Prints the last answer and nothing else, so that it can be piped on. */
export class TextOutputAdapter extends BaseJsonOutputAdapter {
  override emitResult({ isError, summary = '' }: ResultOptions): void {
    if (!isError) writeStdoutLine(summary.replace(/\n+$/, ''));
  }

  protected override emitMessageImpl(): void {}
  protected override emitControlMessageImpl(): void {}
}
