import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { BaseJsonOutputAdapter, type ResultOptions } from './baseJsonOutputAdapter.ts';

/** Prints the last answer and nothing else, so that it can be piped on. */
export class TextOutputAdapter extends BaseJsonOutputAdapter {
  override emitResult({ isError, summary, structuredResult }: ResultOptions): void {
    if (summary === undefined && isError) return;
    const text = structuredResult === undefined ? summary : JSON.stringify(structuredResult);
    const answer = (text ?? '').replace(/(?<!\n)\n+$/, '');
    // A program gets each character; a terminal would do what some of them tell it.
    writeStdoutLine(process.stdout.isTTY ? sanitizeTerminalText(answer) : answer);
  }

  override emitMessage(): void {}
  protected override emitControlMessage(): void {}
}
