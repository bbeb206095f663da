/*
 * Remembers finished diagrams, PNG data and finished pictures, so that drawing the same thing
 * again needs no new run of a program. The three caches live as long as the process, and each is
 * bound by a number of entries and by a size. Callers build a key with `digest` or
 * `createCacheKey`, ask for it before drawing and store the result afterwards.
 */
import { createHash } from 'node:crypto';
import { BoundedCache } from '../../text/boundedCache.ts';
import { getCellAspectRatio } from './fitImage.ts';
import type { KittyPlaceholder } from './kittyImage.ts';

/** A picture from a message or a tool, ready for the screen. */
export type ImageRenderResult =
  | { kind: 'kitty'; sequence: string; placeholder: KittyPlaceholder; key: string }
  | { kind: 'ansi'; lines: readonly string[] }
  | { kind: 'unavailable'; reason: string };

export type DiagramRenderResult =
  | { kind: 'terminal-image'; sequence: string; placeholder?: KittyPlaceholder }
  | { kind: 'unavailable'; reason: string };

const CACHE_LIMIT = 100;
const CACHE_BYTE_LIMIT = 16 * 1024 * 1024;
const PNG_CACHE_LIMIT = 100;
const PNG_CACHE_BYTE_LIMIT = 32 * 1024 * 1024;
const RENDER_CACHE_LIMIT = 100;
const RENDER_CACHE_BYTE_LIMIT = 16 * 1024 * 1024;

const diagrams = new BoundedCache<DiagramRenderResult>(CACHE_LIMIT, CACHE_BYTE_LIMIT, measure);
const pngs = new BoundedCache<Buffer>(PNG_CACHE_LIMIT, PNG_CACHE_BYTE_LIMIT, png => png.length);
const images = new BoundedCache<ImageRenderResult>(
  RENDER_CACHE_LIMIT,
  RENDER_CACHE_BYTE_LIMIT,
  measure,
);

export const findDiagram = (key: string) => diagrams.get(key);
export const remember = (key: string, result: DiagramRenderResult) =>
  diagrams.remember(key, result);
export const findPng = (key: string) => pngs.get(key);
export const rememberPng = (key: string, png: Buffer) => pngs.remember(key, png);
export const findRenderResult = (key: string) => images.get(key);
export const rememberRenderResult = (key: string, result: ImageRenderResult) =>
  images.remember(key, result);

/**
 * Counts the UTF-8 bytes of the texts that make up a result; keys and the objects themselves are
 * left out. A diagram without a placeholder counts its sequence alone.
 */
function measure(result: ImageRenderResult | DiagramRenderResult): number {
  if (result.kind === 'unavailable') return Buffer.byteLength(result.reason);
  if (result.kind === 'ansi') return measureLines(result.lines);
  return Buffer.byteLength(result.sequence) + measureLines(result.placeholder?.lines ?? []);
}

function measureLines(lines: readonly string[]): number {
  return lines.reduce((size, line) => size + Buffer.byteLength(line), 0);
}

export interface DiagramKeyParts {
  source: string;
  contentWidth: number;
  availableTerminalHeight: number | undefined;
  renderer: string;
  mermaidCommand: string;
}

/** Everything that shapes the picture of a diagram. */
export function createCacheKey(
  { source, contentWidth, availableTerminalHeight, renderer, mermaidCommand }: DiagramKeyParts,
  env: NodeJS.ProcessEnv,
): string {
  // `auto` keeps a missing height apart from any number. The cell ratio is included because it
  // changes the rows of the same diagram.
  return digest([
    source,
    String(contentWidth),
    String(availableTerminalHeight ?? 'auto'),
    renderer,
    mermaidCommand,
    String(getCellAspectRatio(env)),
  ]);
}

export function digest(parts: ReadonlyArray<string | Buffer>): string {
  const hash = createHash('sha256');
  for (const [index, part] of parts.entries()) {
    // Without a separator, width 12 with height 3 and width 1 with height 23 would both be hashed
    // as `123` and share an entry.
    if (index > 0) hash.update('\0');
    hash.update(part);
  }
  return hash.digest('hex');
}
