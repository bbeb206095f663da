/** @jsxImportSource @opentui/react */
// Boxes and texts of the first interface's components, drawn by the second toolkit.
import type { BoxRenderable } from '@opentui/core';
import {
  Children,
  createContext,
  Fragment,
  type ReactNode,
  type Ref,
  useContext,
  useMemo,
} from 'react';
import type { BoxProps, DOMElement, Elements, TextProps } from '../../renderer/elements.ts';
import { toBackground, toColor } from './colors.ts';
import { LaidOutRows } from './LaidOutRows.tsx';
import { layoutElementOf } from './layoutElement.ts';
import { shortenText } from './shortenText.ts';
import { ATTRIBUTES, readStyledRuns } from './styledRuns.ts';

/** What the hooks give. */
export interface Surroundings {
  stdin: NodeJS.ReadStream;
  stdout: NodeJS.WriteStream;
  exit: (error?: unknown) => void;
}

/**
 * Without a provider the value is undefined, which lets `useSurroundings` throw a clear error
 * instead of handing out streams that don't exist.
 */
export const SurroundingsContext = createContext<Surroundings | undefined>(undefined);

function useSurroundings(): Surroundings {
  const surroundings = useContext(SurroundingsContext);
  if (!surroundings) throw new Error('There is no screen around this component.');
  return surroundings;
}

/** Texts in a column keep their rows; beside others they have to give way. */
const IsInColumn = createContext(true);
/**
 * Tells a `Text` that it stands inside of another one, where it has to become a span of that text
 * and not a box of its own.
 */
const IsInText = createContext(false);

/**
 * Translates the props of the shared components. Borders, colours, `display` and `overflow` have
 * other names or values in this toolkit and are set one by one; what else may pass is picked by
 * `pickLayout`. The flex defaults are spelled out, so that a box without props is a row that can
 * shrink. The children learn the direction through `IsInColumn`.
 */
function Box({
  ref,
  children,
  ...props
}: BoxProps & { ref?: Ref<DOMElement>; children?: ReactNode }) {
  const { borderStyle, borderColor, backgroundColor, display, overflow, ...others } = props;
  const { flexDirection = 'row', flexShrink = 1, flexGrow = 0, ...layout } = others;
  const setElement = useElementRef(ref);
  const { overflowX, overflowY, ...placed } = layout;
  // One hidden axis is enough to cut the box in both.
  const isCut = [overflow, overflowX, overflowY].includes('hidden');
  return (
    <box
      {...(setElement && { ref: setElement })}
      {...pickLayout(placed)}
      flexDirection={flexDirection}
      flexShrink={flexShrink}
      flexGrow={flexGrow}
      visible={display !== 'none'}
      overflow={isCut ? 'hidden' : 'visible'}
      {...(borderStyle && {
        border: SIDES.filter(([, name]) => props[name] !== false).map(([side]) => side),
        borderStyle: borderStyle === 'round' ? 'rounded' : 'single',
        borderColor: toColor(borderColor),
      })}
      {...(backgroundColor && { backgroundColor: toBackground(backgroundColor) })}
    >
      <IsInColumn value={flexDirection.startsWith('column')}>{children}</IsInColumn>
    </box>
  );
}

/**
 * The toolkit's name of each side beside the prop that turns it off. Just an explicit `false`
 * removes a side: with `borderTop={false}` the right, bottom and left ones stay, and a prop that
 * is not set keeps its side.
 */
const SIDES = [
  ['top', 'borderTop'],
  ['right', 'borderRight'],
  ['bottom', 'borderBottom'],
  ['left', 'borderLeft'],
] as const;

/**
 * The outermost text becomes a `text` element with both colours set, where a missing one means the
 * terminal's default. A nested one becomes a span, which gets a colour only if it has its own, so
 * that the colour around it is not overwritten by the default.
 */
function Text({ children, ...props }: TextProps): ReactNode {
  const isInText = useContext(IsInText);
  const isInColumn = useContext(IsInColumn);
  const attributes = readAttributes(props);
  const { color, backgroundColor, wrap = 'wrap' } = props;
  const content = <IsInText value={true}>{drawContent(children)}</IsInText>;
  if (isInText) {
    return (
      <span
        attributes={attributes}
        {...(color && { fg: toColor(color) })}
        {...(backgroundColor && { bg: toBackground(backgroundColor) })}
      >
        {content}
      </span>
    );
  }
  return (
    <text
      ref={shortenText(wrap)}
      attributes={attributes}
      fg={toColor(color)}
      bg={toBackground(backgroundColor)}
      wrapMode={wrap === 'wrap' ? 'word' : 'none'}
      // Squeezed in a full column, two texts would be drawn over each other.
      flexShrink={isInColumn ? 0 : 1}
      // Without a bound to its height, a text in a row is measured as a single line.
      maxHeight={MAX_TEXT_ROWS}
    >
      {content}
    </text>
  );
}

/**
 * More rows than a text will have, so that it serves as a bound and cuts nothing.
 */
const MAX_TEXT_ROWS = 1_000_000;

/**
 * Strings may carry escape sequences for styles and links. They are split into runs, and each run
 * becomes a span. Children that are no strings, such as nested texts, pass as they are.
 */
function drawContent(children: ReactNode): ReactNode {
  return Children.map(children, child => {
    if (typeof child !== 'string') return child;
    const runs = readStyledRuns(child);
    const [first] = runs;
    if (!first) return null;
    // Two keys are the text and its attributes, so this run has neither colour nor link and needs
    // no span around it.
    if (runs.length === 1 && first.attributes === 0 && Object.keys(first).length === 2) {
      return first.text;
    }
    return (
      <Fragment>
        {runs.map(({ text, fg, bg, attributes, url }, index) => (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: a run has nothing but its place.
            key={index}
            attributes={attributes}
            {...(fg !== undefined && { fg: toColor(fg) })}
            {...(bg !== undefined && { bg: toBackground(bg) })}
            {...(url && { link: { url } })}
          >
            {text}
          </span>
        ))}
      </Fragment>
    );
  });
}

/**
 * Joins the switches into one number, a bit for each, as the toolkit takes them.
 */
function readAttributes(props: TextProps): number {
  const { bold, dimColor, italic, underline, inverse, strikethrough } = props;
  return (
    (bold ? ATTRIBUTES.bold : 0) |
    (dimColor ? ATTRIBUTES.dim : 0) |
    (italic ? ATTRIBUTES.italic : 0) |
    (underline ? ATTRIBUTES.underline : 0) |
    (inverse ? ATTRIBUTES.inverse : 0) |
    (strikethrough ? ATTRIBUTES.strikethrough : 0)
  );
}

/** Both toolkits name these alike. What is not set must not be passed: it would count as a value. */
function pickLayout(props: Omit<BoxProps, 'children'>): object {
  return Object.fromEntries(
    Object.entries(props).filter(([name, value]) => LAYOUT.has(name) && value !== undefined),
  );
}

/**
 * A prop that is missing here is dropped without a word. That is how `borderTop` and its like,
 * which are still among the props at that point, are kept from the toolkit.
 */
const LAYOUT: ReadonlySet<string> = new Set([
  ...['width', 'height', 'minWidth', 'minHeight', 'maxWidth', 'maxHeight', 'position'],
  ...['margin', 'marginX', 'marginY', 'marginTop', 'marginBottom', 'marginLeft', 'marginRight'],
  ...['padding', 'paddingX', 'paddingY', 'paddingTop', 'paddingBottom', 'paddingLeft'],
  ...['paddingRight', 'gap', 'columnGap', 'rowGap', 'flexBasis', 'flexWrap', 'alignItems'],
  ...['alignSelf', 'justifyContent', 'top', 'left', 'right', 'bottom'],
]);

/**
 * The callback is remembered for as long as the ref is the same. A new one in each render would
 * make React detach and attach the element every time. On detaching, the box is null and is passed
 * on as null. What a function ref returns is handed back, as React may take it for a cleanup.
 */
function useElementRef(ref: Ref<DOMElement> | undefined) {
  return useMemo(() => {
    if (!ref) return undefined;
    return (box: BoxRenderable | null) => {
      const element = box && layoutElementOf(box);
      if (typeof ref === 'function') return ref(element);
      ref.current = element;
      return undefined;
    };
  }, [ref]);
}

export const nativeElements = {
  Box,
  Text,
  // Draws its items anew with each render, like any other children.
  Static: ({
    items,
    children,
  }: {
    items: unknown[];
    children: (item: unknown, index: number) => ReactNode;
  }) => <>{items.map(children)}</>,
  LaidOutRows,
  // Asking the node brings a stale layout up to date first, so the size is right even before the
  // next frame. Without a node it is 0.
  measureElement: ({ yogaNode }: DOMElement) => ({
    width: yogaNode?.getComputedWidth() ?? 0,
    height: yogaNode?.getComputedHeight() ?? 0,
  }),
  // This hook and the two for the streams throw outside of `SurroundingsContext`.
  useApp: () => ({ exit: useSurroundings().exit }),
  useIsScreenReaderEnabled: () => false,
  useStdin: () => ({ stdin: useSurroundings().stdin }),
  useStdout: () => ({ stdout: useSurroundings().stdout }),
} as unknown as Elements;
