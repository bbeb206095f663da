import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { normalizeError } from '@tarn-code/core/utils/errors/errors';
import type { Theme } from '../themes/theme.ts';

/** A piece of a code line in one colour; the terminal's own without one. */
export interface StyledSpan {
  text: string;
  color?: string;
}

/** What the highlighter makes of a text. */
export interface HighlightNode {
  type: string;
  value?: string;
  properties?: { className?: unknown };
  children?: readonly HighlightNode[];
}

export interface Highlighter {
  registered(language: string): boolean;
  highlight(language: string, text: string): HighlightNode;
  highlightAuto(text: string): HighlightNode;
}

/** Loads the highlighter on first need. After a failure it is left alone for a while. */
export function loadHighlighter(): Promise<Highlighter> {
  if (loaded) return Promise.resolve(loaded);
  if (failedAt > 0 && Date.now() - failedAt < COOL_DOWN_MS) {
    return Promise.reject(lastError ?? new Error('Loading the syntax highlighter failed before.'));
  }
  loading ??= load().then(
    highlighter => {
      loaded = highlighter;
      loading = undefined;
      failedAt = 0;
      lastError = undefined;
      return highlighter;
    },
    (error: unknown) => {
      failedAt = Date.now();
      lastError = normalizeError(error);
      loading = undefined;
      log.warn('Code is shown without colours:', lastError);
      throw lastError;
    },
  );
  return loading;
}

/** The highlighter if it is there already. */
export function getLoadedHighlighter(): Highlighter | undefined {
  return loaded;
}

let loaded: Highlighter | undefined;
let loading: Promise<Highlighter> | undefined;
let failedAt = 0;
let lastError: Error | undefined;

const COOL_DOWN_MS = 60_000;
const log = createDebugLogger('MARKDOWN');

async function load(): Promise<Highlighter> {
  const { common, createLowlight } = await import('lowlight');
  const instance: Partial<Lowlight> = createLowlight(common);
  if (!isLowlight(instance)) {
    throw new Error(
      'The syntax highlighter does not match the expected interface (registered, highlight, highlightAuto).',
    );
  }
  // A grammar is prepared when it is first used. Guessing uses all of these at once, which would hold up
  // a frame. Any other one is prepared alone, by the first code in that language.
  for (const language of GUESSED_LANGUAGES) {
    instance.highlight(language, ' ');
    await new Promise(resolve => setImmediate(resolve));
  }
  return {
    registered: language => instance.registered(language),
    highlight: (language, text) => instance.highlight(language, text),
    highlightAuto: text => instance.highlightAuto(text, { subset: GUESSED_LANGUAGES }),
  };
}

/** Each language that is tried costs its time, and a single line tells only few of them apart. */
const GUESSED_LANGUAGES: readonly string[] = [
  'bash',
  'css',
  'diff',
  'go',
  'java',
  'javascript',
  'json',
  'python',
  'rust',
  'sql',
  'typescript',
  'xml',
  'yaml',
];

interface Lowlight extends Highlighter {
  highlightAuto(text: string, options?: { subset: readonly string[] }): HighlightNode;
}

function isLowlight(value: Partial<Lowlight>): value is Lowlight {
  return [value.registered, value.highlight, value.highlightAuto].every(
    operation => typeof operation === 'function',
  );
}

/** The colours of one line of code, or the line as it is. */
export function highlightAndRenderLine(
  line: string,
  language: string | undefined,
  theme: Theme,
  highlighter: Highlighter | undefined,
): readonly StyledSpan[] | string {
  if (!highlighter || (!language && looksLikeDiagramOrArt(line))) return line;
  try {
    const isKnown = language !== undefined && highlighter.registered(language);
    // The time for guessing a language grows with the square of the line.
    if (line.length > (isKnown ? LONGEST_HIGHLIGHTED : LONGEST_GUESSED)) return line;
    const tree = isKnown ? highlighter.highlight(language, line) : highlighter.highlightAuto(line);
    return renderHastNode(tree, theme) ?? line;
  } catch {
    return line;
  }
}

/** The colours of a text in a known language, however many lines it has. */
export function highlightAndRenderText(
  text: string,
  language: string,
  theme: Theme,
  highlighter: Highlighter | undefined,
): readonly StyledSpan[] {
  try {
    const tree = highlighter?.highlight(language, text);
    return (tree && renderHastNode(tree, theme)) ?? [{ text }];
  } catch {
    return [{ text }];
  }
}

const LONGEST_GUESSED = 500;
const LONGEST_HIGHLIGHTED = 2000;

export function renderHastNode(
  node: HighlightNode,
  theme: Theme,
  inheritedColor?: string,
): readonly StyledSpan[] | undefined {
  const children = node.children ?? [];
  switch (node.type) {
    case 'text': {
      const color = inheritedColor ?? theme.defaultColor;
      return [{ text: node.value ?? '', ...(color && { color }) }];
    }
    case 'element': {
      const color = findColor(node, theme) ?? inheritedColor;
      return children.flatMap(child => renderHastNode(child, theme, color) ?? []);
    }
    case 'root':
      if (children.length === 0) return undefined;
      return children.flatMap(child => renderHastNode(child, theme, inheritedColor) ?? []);
    default:
      return undefined;
  }
}

function findColor({ properties }: HighlightNode, theme: Theme): string | undefined {
  const classes: readonly unknown[] = Array.isArray(properties?.className)
    ? properties.className
    : [];
  const colors = classes.map(name =>
    typeof name === 'string' ? theme.getClassColor(name) : undefined,
  );
  return colors.findLast(color => color !== undefined);
}

/** Drawings and prose in blocks without a language would be coloured at random. */
export function looksLikeDiagramOrArt(line: string): boolean {
  const text = line.trim();
  if (text === '') return false;
  if (BOX_DRAWING.test(text)) return true;
  const characters = text.replace(/\s/g, '').length;
  return (text.match(CJK)?.length ?? 0) / characters > 0.3;
}

const BOX_DRAWING = /[\u2500-\u259f\u25b2\u25b6\u25bc\u25c0]|\+--|--\+/;
const CJK = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uac00-\ud7af\uf900-\ufaff]/g;
