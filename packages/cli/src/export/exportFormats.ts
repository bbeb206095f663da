/** All formats are written from the same document: what is redacted in one is so in all. */
import type {
  ExportBlock,
  ExportDocument,
  FileDiff,
  ToolBlock,
  ToolInput,
} from './document/documentTypes.ts';
import { describeToolInput } from './view/describeToolInput.ts';
import { getLanguageFromPath } from './view/fileLanguage.ts';
import { describeLosses } from './view/losses.ts';

export const sessionExportFormatValues = ['html', 'md', 'json', 'jsonl'] as const;
export type SessionExportFormat = (typeof sessionExportFormatValues)[number];

/**
 * Case, outer blanks and one leading dot don't count: ` .MD ` becomes `md`, and so does
 * `markdown`. A word that names no format gives undefined, which the caller has to handle.
 */
export function parseSessionExportFormat(text: string): SessionExportFormat | undefined {
  const word = text.trim().toLowerCase().replace(/^\./, '');
  return sessionExportFormatValues.find(format => format === (word === 'markdown' ? 'md' : word));
}

export interface ExportFormat {
  mimeType: string;
  render(document: ExportDocument): string | Promise<string>;
}

/**
 * Keyed by the format type, so a value added to the list above doesn't compile until it has an
 * entry here.
 */
export const EXPORT_FORMATS: Readonly<Record<SessionExportFormat, ExportFormat>> = {
  html: {
    mimeType: 'text/html',
    // Imported at the call, so that writing another format doesn't load the page code from here.
    render: async document =>
      (await import('./htmlPage.ts')).renderExportTranscriptDocumentToHtml(document),
  },
  md: { mimeType: 'text/markdown', render: toMarkdown },
  json: {
    mimeType: 'application/json',
    render: document => `${JSON.stringify(document, null, 2)}\n`,
  },
  jsonl: {
    mimeType: 'application/jsonl',
    // The first line holds what the document says besides its blocks, then comes one line per
    // block: three blocks give four lines. JSON escapes line breaks inside of strings, which keeps
    // a record on its line.
    render: ({ blocks, ...about }) =>
      [about, ...blocks].map(line => `${JSON.stringify(line)}\n`).join(''),
  },
};

export function generateExportFilename(format: SessionExportFormat, now = new Date()): string {
  const pad = (value: number) => String(value).padStart(2, '0');
  // Local time. `getMonth` counts from 0, so March comes as 2 and is written `03`.
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(pad).join('');
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(pad).join('');
  return `tarn-session-${day}-${time}.${format}`;
}

export function toMarkdown({ blocks, metadata, diagnostics }: ExportDocument): string {
  const facts = [metadata.repository, metadata.branch, metadata.model, metadata.startedAt];
  return [
    `# ${metadata.repository ?? 'Session'}`,
    facts.filter(Boolean).join(' · '),
    ...(metadata.complete ? [] : [`> Left out: ${describeLosses(diagnostics)}.`]),
    ...blocks.flatMap(describeBlock),
    '',
  ].join('\n\n');
}

function describeBlock(block: ExportBlock): string[] {
  switch (block.kind) {
    case 'user':
      return ['## User', quote(block.text)];
    case 'assistant':
      return [block.text];
    case 'thinking':
      // Without the blank lines Markdown would take the text for raw HTML.
      return [`<details><summary>Thoughts</summary>\n\n${block.text}\n\n</details>`];
    case 'notice':
    case 'gap':
      // Emphasis ends at a bare star and can't go past a paragraph, hence the escaped stars and
      // the single line.
      return [`*${block.text.replaceAll('*', '\\*').replaceAll('\n', ' ')}*`];
    case 'image':
      return [`[${block.label}]`];
    case 'plan':
      return [block.plan.entries.map(it => `- [${MARKS[it.status]}] ${it.content}`).join('\n')];
    case 'shell':
      return [fence([`$ ${block.command}`, block.output].filter(Boolean), 'console')];
    case 'permission':
      // The outcome takes the place of the status, so a permission is written just as a tool call.
      return describeTool({ ...block, status: block.outcome });
    case 'tool':
      return describeTool(block);
  }
}

const MARKS = { pending: ' ', in_progress: '~', completed: 'x' } as const;

function toLine(title: string): string {
  return title.replaceAll('*', '\\*').split('\n', 1)[0] ?? '';
}

function describeInput(input: ToolInput | undefined, title: string): string[] {
  if (!input) return [];
  const lines = describeToolInput(input, title);
  return lines.length > 0 ? [fence(lines, '')] : [];
}

function describeDiffs(diffs: readonly FileDiff[] = []): string[] {
  return diffs.map(({ path, patch }) => fence([`--- ${path}`, patch], 'diff'));
}

function describeTool({
  title,
  status,
  input,
  diffs = [],
  result,
}: Omit<ToolBlock, 'toolKind' | 'status'> & { status: string }): string[] {
  // A result with `text` wins over one with `summary`; one with neither adds no fence below.
  const text = result && ('text' in result ? result.text : 'summary' in result && result.summary);
  const language = input?.kind === 'file_read' ? getLanguageFromPath(input.path) : '';
  return [
    `**${toLine(title)}** (${status.replace('_', ' ')})`,
    ...describeInput(input, title),
    ...describeDiffs(diffs),
    ...(text ? [fence([text.trimEnd()], language)] : []),
  ];
}

function quote(text: string): string {
  return prefix(text, '> ');
}

function prefix(text: string, sign: string): string {
  // `^` with `m` matches at blank lines too, so a quote of several paragraphs stays in one piece.
  // Empty text would otherwise become a lone sign.
  return text === '' ? '' : text.replace(/^/gm, () => sign);
}

/** Longer than any that stands in the text. */
function fence(lines: readonly string[], language: string): string {
  const text = lines.join('\n');
  // One or two backticks can't close a fence, so 2 is the floor: plain text gets three signs, text
  // with a run of four gets five.
  const longest = Math.max(2, ...(text.match(/`{3,}/g) ?? []).map(({ length }) => length));
  const signs = '`'.repeat(longest + 1);
  return `${signs}${language}\n${text}\n${signs}`;
}
