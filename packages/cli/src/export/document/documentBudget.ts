import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { findSecret, maskSecrets } from '@tarn-code/core/utils/text/secretPatterns';
import { redactHomePathStructures } from '../redaction/homePaths.ts';
import { isSafeDisplayUrl, LINK_OMITTED, safePath, TEXT_OMITTED } from '../redaction/links.ts';
import { normalizeNavigableUrl } from '../redaction/navigableUrl.ts';
import { transformRichMarkdownTasks } from '../redaction/richMarkdown.ts';
import type { ExportDiagnostic, Severity } from './documentTypes.ts';

export const EXPORT_TRANSCRIPT_LIMITS_V1 = {
  maxEnvelopeBytes: 32 * 1024 * 1024,
  maxBlocks: 10_000,
  maxObjectDepth: 32,
  maxArrayLength: 10_000,
  maxObjectProperties: 200,
  maxTextBytes: 256 * 1024,
};
const MAX_DIAGRAMS = 50;
/** Of all pictures together: half of the document is for what was said. */
const MAX_PICTURES_LENGTH = 16 * 1024 * 1024;
const SEVERITIES: readonly Severity[] = ['info', 'warning', 'error'];

/** Says of each kind of loss how often it came. */
export class DiagnosticCounter {
  private readonly entries = new Map<string, { severity: Severity; count: number }>();
  private isIncomplete = false;

  add(code: string, severity: Severity, count = 1, affectsCompleteness = false): void {
    this.isIncomplete ||= affectsCompleteness;
    const known = this.entries.get(code);
    const isWorse = known && SEVERITIES.indexOf(severity) > SEVERITIES.indexOf(known.severity);
    this.entries.set(code, {
      severity: known && !isWorse ? known.severity : severity,
      count: (known?.count ?? 0) + Math.max(1, count),
    });
  }

  hasErrors(): boolean {
    return [...this.entries.values()].some(({ severity }) => severity === 'error');
  }

  hasCompletenessLoss(): boolean {
    return this.isIncomplete;
  }

  toArray(): ExportDiagnostic[] {
    return [...this.entries]
      .map(([code, entry]) => ({ code, ...entry }))
      .sort((a, b) => (a.code < b.code ? -1 : 1));
  }
}

/** Nobody can follow an id from one document to the next. */
export class OpaqueDocumentIds {
  private readonly ids = new Map<string, string>();

  get(kind: 'todo' | 'plan', nativeId: string): string {
    const key = JSON.stringify([kind, nativeId]);
    const id = this.ids.get(key) ?? `${kind}-${this.ids.size}`;
    this.ids.set(key, id);
    return id;
  }
}

/** Every text and list of a document comes in through here. */
export class ExportDocumentBudget {
  isTruncated = false;
  private readonly diagnostics: DiagnosticCounter;
  private diagramCount = 0;
  private pictureRoom = MAX_PICTURES_LENGTH;

  constructor(diagnostics: DiagnosticCounter) {
    this.diagnostics = diagnostics;
  }

  /** Markdown. */
  text(value: string): string {
    const plain = this.plainText(value);
    return transformRichMarkdownTasks(
      plain,
      language => language.toLowerCase() === 'mermaid' && this.diagramCount++ < MAX_DIAGRAMS,
      () => this.markContentLoss('markdown_omitted'),
    );
  }

  /** Shown as it is. */
  plainText(given: string): string {
    // Nothing in it may move a cursor or turn a line round, and half a character is none.
    const value = sanitizeTerminalText(given).replace(/\p{Surrogate}/gu, '\ufffd');
    if (Buffer.byteLength(value) > EXPORT_TRANSCRIPT_LIMITS_V1.maxTextBytes) {
      this.markTruncated('text_omitted');
      return TEXT_OMITTED;
    }
    const { text, omissions } = redactHomePathStructures(this.sanitizeEmbeddedUrls(value));
    for (const code of omissions) this.markContentLoss(code);
    const masked = maskSecrets(text, SECRET_OMITTED);
    if (masked !== text) this.markContentLoss('secret_omitted');
    return masked;
  }

  /** Only its last part. */
  path(value: string): string {
    return this.plainText(safePath(value));
  }

  /** The address of a page, without what may be private in it. */
  link(value: string): string {
    const kept = normalizeNavigableUrl(value);
    const isTooLong = Buffer.byteLength(kept ?? '') > EXPORT_TRANSCRIPT_LIMITS_V1.maxTextBytes;
    if (kept === undefined || isTooLong || !isSafeDisplayUrl(kept) || findSecret(kept)) {
      this.markContentLoss('url_rejected');
      return LINK_OMITTED;
    }
    if (kept !== value) this.markContentLoss('url_sanitized');
    return kept;
  }

  /** Whether there is room for one more picture of that length. */
  takesPicture(length: number): boolean {
    if (this.pictureRoom < length) {
      this.markTruncated('image_omitted');
      return false;
    }
    this.pictureRoom -= length;
    return true;
  }

  /** One short line, or nothing. */
  label(value: string | undefined, maxLength: number, field: string): string | undefined {
    if (!value) return undefined;
    if (value.length <= maxLength && !UNSAFE_LABEL.test(value)) return this.plainText(value);
    this.markContentLoss(`${field}_rejected`);
    return undefined;
  }

  array<Value>(values: readonly Value[]): Value[] {
    const { maxArrayLength } = EXPORT_TRANSCRIPT_LIMITS_V1;
    if (values.length <= maxArrayLength) return [...values];
    this.markTruncated('array_truncated');
    return values.slice(0, maxArrayLength);
  }

  markTruncated(code: string): void {
    this.isTruncated = true;
    this.markContentLoss(code);
  }

  markContentLoss(code: string): void {
    this.diagnostics.add(code, 'warning', 1, true);
  }

  /** A query may hold a key, and what stands behind a `#` too. */
  private sanitizeEmbeddedUrls(value: string): string {
    return value.replace(/https?:\/\/[^\s"'<>\\]*/gi, found => {
      // Signs at the end belong to the sentence, or close a link of Markdown.
      let end = found.length;
      while (end > 0 && CLOSING_SIGNS.includes(found[end - 1] ?? '')) end--;
      const link = found.slice(0, end);
      const rest = found.slice(end);
      const kept = normalizeNavigableUrl(link);
      if (kept === link) return found;
      this.markContentLoss(kept === undefined ? 'url_rejected' : 'url_sanitized');
      return (kept ?? LINK_OMITTED) + rest;
    });
  }
}

const SECRET_OMITTED = '[secret omitted]';
const CLOSING_SIGNS = ').,;:!?]*_`';
const UNSAFE_LABEL = /[\x00-\x1f\x7f<>\u202a-\u202e\u2066-\u2069]/;
