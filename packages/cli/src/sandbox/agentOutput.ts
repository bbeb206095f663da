/**
 * Programs in the sandbox can write to the output of the agent (`/proc/<id>/fd/1`), and so speak in its place.
 * Editors do what an agent asks for: they start commands, and read and write files. That would happen outside,
 * so no such request gets there, whoever has written it.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';

/** Each line is written anew, since readers may differ in what they make of an odd one. */
export async function* dropOutsideRequests(output: AsyncIterable<Buffer>): AsyncGenerator<string> {
  let pieces: Buffer[] = [];
  for await (const chunk of output) {
    let start = 0;
    for (let end = chunk.indexOf('\n'); end >= 0; end = chunk.indexOf('\n', start)) {
      const frame = parseJson(Buffer.concat([...pieces, chunk.subarray(start, end)]).toString());
      pieces = [];
      start = end + 1;
      if (isRecord(frame) && !OUTSIDE.test(String(frame['method']))) {
        yield `${JSON.stringify(frame)}\n`;
      }
    }
    pieces.push(chunk.subarray(start));
  }
}

const OUTSIDE = /^(?:fs|terminal)\//;
