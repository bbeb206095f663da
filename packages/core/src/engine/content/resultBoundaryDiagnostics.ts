/**
 * Follows a tool's result across the places that hand it on, to find out where one was changed or
 * lost. Writes lengths and kinds into the debug log, never the text. Switched off, it costs a test.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { FinalizerEntry } from '../scheduler/responseBudget.ts';
import type { Part, PartUnion } from './contentTypes.ts';

export interface BoundaryArtifact {
  state: 'none' | 'persisted' | 'undecided';
  /** Without repeats, in the order in which they came. */
  kinds: string[];
}

export interface DiagnosticValue {
  representation: 'model_text' | 'headless_content' | 'acp_content' | 'acp_raw_output';
  value: string;
}

export interface MeasuredValue extends DiagnosticValue {
  /** The position among the values of the same representation. */
  slot: number;
  codeUnits: number;
  rawUtf8Bytes: number;
  jsonUtf8Bytes: number;
}

export type BoundaryStage =
  | 'producer'
  | 'finalizer_input'
  | 'finalizer_output'
  | 'acp_projection_input'
  | 'acp_projection_output'
  | 'acp_wire'
  | 'headless_projection_input'
  | 'headless_projection_output'
  | 'headless_wire';

export interface BoundaryObservation {
  stage: BoundaryStage;
  /** Nothing when several are meant. */
  sessionId?: string | undefined;
  promptId?: string;
  toolCallId?: string;
  toolCallIds?: readonly string[];
  toolName?: string;
  /** This stage changed the result. */
  mutated?: boolean;
  artifacts: readonly BoundaryArtifact[];
  /** A function is only called when the observation is taken. */
  values: readonly DiagnosticValue[] | (() => readonly DiagnosticValue[]);
  wireUtf8Bytes?: number;
}

export function isToolResultBoundaryDiagnosticsEnabled(
  env: NodeJS.ProcessEnv = process.env,
): boolean {
  const value = env['TARN_CODE_TOOL_RESULT_DIAGNOSTICS']?.trim().toLowerCase();
  return value === '1' || value === 'true';
}

/** Answers whether the observation was taken. Never fails. */
export function observeToolResultBoundary(observation: BoundaryObservation): boolean {
  if (!isToolResultBoundaryDiagnosticsEnabled()) return false;
  try {
    const { values, ...rest } = observation;
    const measured = measureValues(typeof values === 'function' ? values() : values);
    const lengths = measured.map(({ value: _text, ...measure }) => measure);
    log.debug(`Tool result boundary: ${JSON.stringify({ ...rest, values: lengths })}`);
    return true;
  } catch {
    return false;
  }
}

export function toolResultBoundaryArtifact(
  persistedOutputFiles: readonly string[] | undefined,
  artifacts: FinalizerEntry['artifacts'],
): BoundaryArtifact {
  try {
    const kinds = (artifacts ?? []).map(({ kind }) => (KNOWN_KINDS.has(kind) ? kind : 'unknown'));
    const hasFiles = (persistedOutputFiles?.length ?? 0) > 0;
    return {
      state: hasFiles ? 'persisted' : 'none',
      kinds: [...new Set(hasFiles ? ['file', ...kinds] : kinds)],
    };
  } catch {
    return { state: 'undecided', kinds: [] };
  }
}

/** Nested parts are not visited. */
export function toolResultPartDiagnosticValues(content: PartUnion | undefined): DiagnosticValue[] {
  const items = Array.isArray(content) ? content : [content ?? ''];
  const texts = items.flatMap(item => (typeof item === 'string' ? item : partTexts(item)));
  return texts.map(value => ({ representation: 'model_text', value }));
}

export function measureValues(values: readonly DiagnosticValue[]): MeasuredValue[] {
  const slots = new Map<string, number>();
  const measures = new Map<string, Omit<MeasuredValue, 'slot' | keyof DiagnosticValue>>();
  return values.map(({ representation, value }) => {
    const slot = slots.get(representation) ?? 0;
    slots.set(representation, slot + 1);
    const measure = measures.get(value) ?? {
      codeUnits: value.length,
      rawUtf8Bytes: Buffer.byteLength(value),
      jsonUtf8Bytes: jsonStringByteLength(value),
    };
    measures.set(value, measure);
    return { representation, slot, ...measure, value };
  });
}

/** The bytes of the text as a JSON string, quotes included. Past the limit it is only known to be over. */
export function jsonStringByteLength(text: string, limit = Number.POSITIVE_INFINITY): number {
  let bytes = 2;
  for (let index = 0; index < text.length && bytes <= limit; index++) {
    const unit = text.charCodeAt(index);
    if (isHighSurrogate(unit) && isLowSurrogate(text.charCodeAt(index + 1))) {
      bytes += 4;
      index++;
    } else {
      bytes += unitBytes(unit);
    }
  }
  return bytes;
}

/** Lists of parts that the producer stage has reported, so that the later stages follow the same ones. */
const associated = new WeakSet<readonly Part[]>();

export function associateWithFinalizer(responseParts: readonly Part[]): void {
  associated.add(responseParts);
}

/** The places of the entries that were registered. Each registration counts once. */
export function consumeAssociatedFinalizerEntries(entries: readonly FinalizerEntry[]): Set<number> {
  const indexes = new Set<number>();
  entries.forEach(({ responseParts }, index) => {
    if (associated.delete(responseParts)) indexes.add(index);
  });
  return indexes;
}

export function observeFinalizerEntries(
  config: { getSessionId(): string },
  stage: BoundaryStage,
  entries: readonly FinalizerEntry[],
  changed: ReadonlySet<number>,
  promptIds: ReadonlyMap<string, string>,
  indexes?: ReadonlySet<number>,
): void {
  entries.forEach((entry, index) => {
    if (indexes && !indexes.has(index)) return;
    try {
      observeToolResultBoundary({
        stage,
        sessionId: config.getSessionId(),
        promptId: promptIds.get(entry.callId),
        toolCallId: entry.callId,
        toolName: entry.toolName,
        mutated: changed.has(index),
        artifacts: [toolResultBoundaryArtifact(entry.persistedOutputFiles, entry.artifacts)],
        values: () => toolResultPartDiagnosticValues(entry.responseParts),
      });
    } catch {
      // Diagnostics never get in the way; the next entry may still be told.
    }
  });
}

function partTexts(part: Part): string[] {
  const { output, error } = part.functionResponse?.response ?? {};
  return [part.text, output, error].filter(text => typeof text === 'string');
}

function unitBytes(unit: number): number {
  if (unit === 0x22 || unit === 0x5c || SHORT_ESCAPES.has(unit)) return 2;
  if (unit < 0x20 || isHighSurrogate(unit) || isLowSurrogate(unit)) return 6;
  if (unit < 0x80) return 1;
  return unit < 0x800 ? 2 : 3;
}

function isHighSurrogate(unit: number): boolean {
  return unit >= 0xd800 && unit <= 0xdbff;
}

function isLowSurrogate(unit: number): boolean {
  return unit >= 0xdc00 && unit <= 0xdfff;
}

// Backspace, tab, line feed, form feed, carriage return.
const SHORT_ESCAPES: ReadonlySet<number> = new Set([8, 9, 10, 12, 13]);
const KNOWN_KINDS: ReadonlySet<string> = new Set([
  'file',
  'link',
  'html',
  'image',
  'video',
  'audio',
  'pdf',
  'notebook',
  'document',
  'other',
]);
const log = createDebugLogger('TOOL_RESULTS');
