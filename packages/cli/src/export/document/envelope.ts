/*
 * Measures a document in the form in which the page holds it, and cuts it to the permitted size.
 * Sizes are taken after escaping, block by block, so the place to cut can be found without
 * serializing the document again for each attempt. The validator uses the same measures, so both
 * agree on what fits.
 */
import { createBreather } from '@tarn-code/core/utils/async/breathe';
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
  // Both a value that can't be serialized, such as a cyclic one, and one that yields no JSON, such
  // as `undefined`, end here.
  if (json === undefined) throw new ExportTranscriptDocumentError('invalid_envelope');
  return Buffer.byteLength(escapeJsonForHtmlScriptData(json));
}

/** Where each block ends in the serialized document, in bytes from the beginning of the first. */
export async function measureBlocks(blocks: readonly unknown[]): Promise<number[]> {
  const breathe = createBreather();
  const ends: number[] = [];
  for (const block of blocks) {
    // Blocks of 10 and 20 bytes end at 10 and 31, because the comma between them counts.
    const comma = ends.length === 0 ? 0 : 1;
    ends.push((ends.at(-1) ?? 0) + comma + serializedEnvelopeBytes(block));
    await breathe();
  }
  return ends;
}

/** Keeps as much from the beginning as there is room for. */
export async function fitDocumentToEnvelope(
  document: ExportDocument,
  diagnostics: DiagnosticCounter,
): Promise<ExportDocument> {
  const { maxEnvelopeBytes, maxBlocks } = EXPORT_TRANSCRIPT_LIMITS_V1;
  const { blocks } = document;
  const ends = await measureBlocks(blocks);
  const getRoom = (rest: ExportDocument) =>
    maxEnvelopeBytes - serializedEnvelopeBytes({ ...rest, blocks: [] });
  if (blocks.length <= maxBlocks && (ends.at(-1) ?? 0) <= getRoom(document)) return document;

  // Has to come before `toArray`, so that the cut document reports the loss and its size includes
  // the report.
  diagnostics.add('envelope_budget_exceeded', 'warning', 1, true);
  const cut: ExportDocument = {
    ...document,
    diagnostics: diagnostics.toArray(),
    metadata: { ...document.metadata, complete: false, truncated: true },
  };
  // Measured anew, since the added diagnostic and the changed flags take room as well.
  const room = getRoom(cut);
  if (room < 0) throw new ExportTranscriptDocumentError('envelope_budget_exceeded');
  // The index of the first block that goes too far is also the number that fit: ends of 10, 31 and
  // 50 with room for 40 give 2. It is -1 when only the number of blocks was too high.
  const count = ends.findIndex(end => end > room);
  return {
    ...cut,
    blocks: blocks.slice(0, Math.min(count < 0 ? blocks.length : count, maxBlocks)),
  };
}
