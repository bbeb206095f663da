import { useEffect, useMemo } from 'preact/hooks';
import { CopyButton } from '../parts/CopyButton.tsx';
import { useWatched } from '../parts/useWatched.ts';
import { codeColours } from './codeColours.ts';
import { drawNodes } from './drawNodes.tsx';

/** Code of an answer, with a way to take it along. */
export function CodeBlock({ text, language }: { text: string; language: string }) {
  const draw = useWatched(codeColours, () => codeColours.draw);
  const isPlain = !language || text.length > MAX_COLOURED;
  useEffect(() => {
    if (!isPlain) codeColours.load();
  }, [isPlain]);
  const drawn = useMemo(() => {
    if (!draw || isPlain) return text;
    const { drawDiagram } = codeColours;
    return drawNodes(
      language === 'mermaid' && drawDiagram ? [drawDiagram(text)] : draw(text, language),
    );
  }, [draw, text, language, isPlain]);
  if (language === 'mermaid' && draw) return <>{drawn}</>;
  return (
    <figure class="code">
      <figcaption>
        <span>{language}</span>
        <CopyButton text={text} />
      </figcaption>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by the keyboard. */}
      <pre tabIndex={0}>
        <code>{drawn}</code>
      </pre>
    </figure>
  );
}

/** Each colour is an element. */
const MAX_COLOURED = 50_000;
