import { type DiagnosticCounter, EXPORT_TRANSCRIPT_LIMITS_V1 } from './documentBudget.ts';
import type { ExportDocument } from './documentTypes.ts';

export class ExportTranscriptDocumentError extends Error {
  override readonly name = 'ExportTranscriptDocumentError';
  readonly code: string;

  constructor(code: string) {
    super(`The session can't be exported: ${code}.`);
    this.code = code;
  }
}

/** No text of it can end the element in which it stands. */
export function escapeJsonForHtmlScriptData(json: string): string {
  return json.replace(
    /[&<>\u2028\u2029]/g,
    sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

/** Of exactly what the page will hold. */
export function serializedEnvelopeBytes(value: unknown): number {
  let json: string | undefined;
  try {
    json = JSON.stringify(value);
  } catch {
    json = undefined;
  }
  if (json === undefined) throw new ExportTranscriptDocumentError('invalid_envelope');
  return Buffer.byteLength(escapeJsonForHtmlScriptData(json));
}

/** Keeps as much from the beginning as there is room for. */
export function fitDocumentToEnvelope(
  document: ExportDocument,
  diagnostics: DiagnosticCounter,
): ExportDocument {
  const { maxEnvelopeBytes, maxBlocks } = EXPORT_TRANSCRIPT_LIMITS_V1;
  const fits = (it: ExportDocument) => serializedEnvelopeBytes(it) <= maxEnvelopeBytes;
  if (document.blocks.length <= maxBlocks && fits(document)) return document;
  diagnostics.add('envelope_budget_exceeded', 'warning', 1, true);
  const take = (count: number): ExportDocument => ({
    ...document,
    blocks: document.blocks.slice(0, count),
    diagnostics: diagnostics.toArray(),
    metadata: { ...document.metadata, complete: false, truncated: true },
  });
  let low = 0;
  let high = Math.min(document.blocks.length, maxBlocks);
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(take(middle))) low = middle;
    else high = middle - 1;
  }
  const fitting = take(low);
  if (!fits(fitting)) throw new ExportTranscriptDocumentError('envelope_budget_exceeded');
  return fitting;
}
