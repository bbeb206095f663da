/**
 * Draws a Markdown file in a terminal: `node markdownProbe.mjs <file> <report> [pieces]`. With
 * "pieces" it comes in small ones, as an answer does, and what is finished is printed for good. The
 * report gets the computing time of each frame, in milliseconds.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { loadHighlighter } from '@tarn-code/cli/ui/markdown/codeHighlighting';
import {
  addSourceBlockCounts,
  countMarkdownSourceBlocks,
  findSafeSplit,
  NO_SOURCE_BLOCKS,
  type SourceBlockCounts,
} from '@tarn-code/cli/ui/markdown/sourceBlocks';
import { render } from '@tarn-code/cli/ui/renderer/inkToolkit';
import { Static } from 'ink';
import { MarkdownDisplay } from '../../packages/cli/src/ui/markdown/MarkdownDisplay.tsx';

const [file = '', report = '', mode] = process.argv.slice(2);
const text = readFileSync(file, 'utf8');
const contentWidth = process.stdout.columns;

interface Piece {
  text: string;
  offsets: SourceBlockCounts;
}

const finished: Piece[] = [];
let pending: Piece = { text: '', offsets: NO_SOURCE_BLOCKS };

/**
 * `finished` is changed in place, so the copy gives `Static` a new array on every render. Ink
 * draws only the items it has not printed yet, which is why a finished piece must not change any
 * more.
 */
function Answer({ isPending }: { isPending: boolean }) {
  return (
    <>
      <Static items={[...finished]}>
        {(piece, index) => (
          <MarkdownDisplay
            key={index}
            text={piece.text}
            contentWidth={contentWidth}
            sourceCopyIndexOffsets={piece.offsets}
          />
        )}
      </Static>
      <MarkdownDisplay
        text={pending.text}
        isPending={isPending}
        availableTerminalHeight={isPending ? process.stdout.rows - 2 : undefined}
        contentWidth={contentWidth}
        sourceCopyIndexOffsets={pending.offsets}
      />
    </>
  );
}

/**
 * The texts in `finished` followed by `pending.text` make up all that was added so far, without
 * gap or overlap.
 */
function add(more: string): void {
  pending = { ...pending, text: pending.text + more };
  const end = findSafeSplit(pending.text);
  // At 0 nothing can be split off yet, and the whole text stays pending.
  if (end === 0) return;
  const done = { ...pending, text: pending.text.slice(0, end) };
  finished.push(done);
  // The rest starts counting where the finished part stopped, so its source blocks continue the
  // numbers.
  const offsets = addSourceBlockCounts(done.offsets, countMarkdownSourceBlocks(done.text));
  pending = { text: pending.text.slice(end), offsets };
}

// Waiting here keeps the loading out of the measured times.
await loadHighlighter();
const app = render(<Answer isPending />, { patchConsole: false, maxFps: 1000 });
const times: number[] = [];
if (mode === 'pieces') {
  for (let position = 0, size = 1; position < text.length; position += size) {
    // The sizes repeat as 8, 17, 40, 1, so each run cuts the same text at the same places.
    size = ((size * 7) % 40) + 1;
    const before = process.cpuUsage();
    add(text.slice(position, position + size));
    app.rerender(<Answer isPending />);
    // This is processor time in microseconds, and waiting does not count.
    const { user, system } = process.cpuUsage(before);
    times.push((user + system) / 1000);
    await new Promise(resolve => setImmediate(resolve));
  }
}
// Without pieces `pending` is still empty, so the whole text is finished at once and the report is
// an empty list.
finished.push(mode === 'pieces' ? pending : { ...pending, text });
pending = { ...pending, text: '' };
app.rerender(<Answer isPending={false} />);
app.unmount();
writeFileSync(report, JSON.stringify(times));
