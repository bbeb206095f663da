/** What is read from a page. Lengths are inches, font sizes points, colours as "1a2b3c". */

export interface SlideData {
  background: SlideBackground;
  elements: SlideElement[];
  placeholders: Placeholder[];
  /** What can't be taken over. */
  errors: string[];
}

export type SlideBackground = { type: 'image'; path: string } | { type: 'color'; value: string };

export interface Position {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface Placeholder extends Position {
  name: string;
}

export type SlideElement = TextElement | ListElement | ImageElement | ShapeElement;

interface TextElement {
  type: 'p' | 'h1' | 'h2' | 'h3' | 'h4' | 'h5' | 'h6';
  position: Position;
  /** Where the letters are, which may run out of their box. */
  letters: Position;
  rotation: number | null;
  style: TextBoxStyle;
  text: TextRun[];
}

interface ListElement {
  type: 'list';
  position: Position;
  letters: Position;
  rotation: number | null;
  style: TextBoxStyle;
  items: ListItem[];
}

interface ImageElement {
  type: 'image';
  position: Position;
  rotation: number | null;
  /** The address, which is a file or holds the data itself. */
  src: string;
  alt: string;
}

export interface ShapeElement {
  type: 'shape';
  position: Position;
  rotation: number | null;
  fill: string | null;
  line: { color: string; width: number } | null;
  cornerRadius: number;
  isEllipse: boolean;
}

export interface TextBoxStyle {
  fontSize: number;
  align: 'left' | 'center' | 'right' | 'justify';
  /** Null where the font decides. */
  lineSpacing: number | null;
  /** Top, right, bottom, left, in points. */
  margin: [number, number, number, number];
  isOneLine: boolean;
}

export interface TextRun {
  text: string;
  bold: boolean;
  italic: boolean;
  underline: boolean;
  strike: boolean;
  color: string;
  highlight: string | null;
  fontSize: number;
  /** Points between letters, beside what the font has. */
  charSpacing: number;
  script: 'sub' | 'super' | null;
  fontFace: string;
  link: string | null;
  /** The next run begins a new line. */
  breakLine: boolean;
}

export interface ListItem {
  text: string;
  runs: TextRun[];
  level: number;
  marker: 'bullet' | 'number' | 'none';
  /** Points between the edge and the text. */
  indent: number;
  /** Points between this entry and the next. */
  spaceAfter: number;
}
