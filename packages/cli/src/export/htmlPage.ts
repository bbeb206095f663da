/*
 * Builds the HTML export from a document: checks it, fills one fresh nonce into the template, then
 * puts the document as JSON into the page's data element. A failed check throws before any HTML is
 * made.
 */
import { randomBytes } from 'node:crypto';
import { EXPORT_TRANSCRIPT_RENDERER_VERSION } from './document/buildDocument.ts';
import { EXPORT_TRANSCRIPT_LIMITS_V1 } from './document/documentBudget.ts';
import type { ExportDocument } from './document/documentTypes.ts';
import { assertExportTranscriptDocumentV1 } from './document/documentValidation.ts';
import { escapeJsonForHtmlScriptData } from './document/envelope.ts';
import { readPageScript } from './pageScript.ts';
import { createPageTemplate, DATA_ELEMENT_ID, NONCE_PLACE } from './pageTemplate.ts';
import { EXPORT_TRANSCRIPT_RENDERER_LIMITS } from './renderer/rendererLimits.ts';

/** One file that opens anywhere, without a network. */
export async function renderExportTranscriptDocumentToHtml(
  document: ExportDocument,
): Promise<string> {
  await assertExportTranscriptDocumentV1(document);
  if (document.rendererVersion !== EXPORT_TRANSCRIPT_RENDERER_VERSION) {
    throw new Error('Export transcript renderer version mismatch.');
  }
  const { maxBlocks, maxEnvelopeBytes } = EXPORT_TRANSCRIPT_RENDERER_LIMITS;
  const limits = EXPORT_TRANSCRIPT_LIMITS_V1;
  // Two modules hold these limits; change one without the other and the HTML export stops here.
  if (maxBlocks !== limits.maxBlocks || maxEnvelopeBytes !== limits.maxEnvelopeBytes) {
    throw new Error('Export transcript renderer limits mismatch.');
  }
  const nonce = randomBytes(16).toString('base64url');
  // Comes before the data goes in, so a session that itself contains the placeholder keeps its
  // text unchanged.
  const template = createPageTemplate(readPageScript('exportPage')).replaceAll(
    NONCE_PLACE,
    () => nonce,
  );
  return injectJsonScript(template, DATA_ELEMENT_ID, document);
}

/** Puts the data in the place of whatever stands in the element. */
export function injectJsonScript(template: string, elementId: string, data: unknown): string {
  const json = escapeJsonForHtmlScriptData(JSON.stringify(data));
  // The first match counts, so the element must stand before any other text with this very
  // attribute.
  const attribute = template.indexOf(`id="${elementId}"`);
  if (attribute < 0) throw new Error(`Export HTML template is missing ${elementId}.`);
  const start = template.indexOf('>', attribute);
  if (start < 0) throw new Error(`Export HTML template has an invalid ${elementId} tag.`);
  const end = template.indexOf('</script>', start);
  if (end < 0) throw new Error(`Export HTML template has an unclosed ${elementId} tag.`);
  // Joined from slices, since in a replacement string for `replace` a `$&` from the session would
  // be read as a pattern.
  return template.slice(0, start + 1) + json + template.slice(end);
}
