import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { useMemo } from 'preact/hooks';
import { drawPatch } from '../../richText/drawPatch.ts';
import { makeVisible, makeVisibleLine } from '../../text/visibleText.ts';
import { drawNodes } from './drawNodes.tsx';
import { shortenPath } from './shortenPath.ts';

interface Props {
  path: string;
  oldText: string;
  newText: string;
  folder: string;
}

/** A change of a file, with everything in it that letters can hide. */
export function Diff({ path, oldText, newText, folder }: Props) {
  const [lines, added, removed] = useMemo(() => {
    const patch = createPatchSmart(path, oldText, newText);
    // Its first lines name the file, which stands above.
    const body = patch.slice(Math.max(0, patch.indexOf('\n@@') + 1)).trimEnd();
    const count = (sign: string) => body.split('\n').filter(line => line.startsWith(sign)).length;
    return [drawNodes(drawPatch(makeVisible(body))), count('+'), count('-')];
  }, [path, oldText, newText]);
  return (
    <figure class="diff">
      <figcaption>
        <span>{makeVisibleLine(shortenPath(path, folder))}</span>
        <ins>+{added}</ins> <del>−{removed}</del>
      </figcaption>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard. */}
      <pre tabIndex={0}>{lines}</pre>
    </figure>
  );
}
