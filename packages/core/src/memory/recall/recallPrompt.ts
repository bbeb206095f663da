/** What the model reads: of the candidates it chooses from, and of the chosen memories. */
import { memoryAgeDays, memoryFreshnessText } from '../../engine/prompts/fixedReminders.ts';
import { cutText } from '../../utils/text/formatters.ts';
import type { AutoMemoryTopicDocument } from '../store/topicDocuments.ts';
import {
  createActiveToolUsageFilter,
  MAX_DOC_BODY_CHARS,
  normalizeBody,
  selectRelevantAutoMemoryDocuments,
} from './lexicalScore.ts';

export interface ModelCandidates {
  modelCandidates: AutoMemoryTopicDocument[];
  /** For when the model can't be asked. */
  fallbackDocs: AutoMemoryTopicDocument[];
}

/** The best by their words and the newest take turns, so neither can crowd out the other. */
export function selectModelCandidateDocuments(
  query: string,
  documents: readonly AutoMemoryTopicDocument[],
  recentToolNames: readonly string[],
  fallbackLimit: number,
): ModelCandidates {
  const isNoise = createActiveToolUsageFilter(recentToolNames);
  const eligible = documents.filter(document => !isNoise(document));
  // 60 less 15 leaves 45 places for the matches by words.
  const lexicalLimit = MAX_MODEL_CANDIDATE_DOCS - RECENT_MODEL_CANDIDATE_RESERVE;
  // One scoring serves both lists, so it must return enough for the longer of them.
  const selected = selectRelevantAutoMemoryDocuments(
    query,
    eligible,
    Math.max(lexicalLimit, fallbackLimit),
  );
  const lexical = selected.slice(0, lexicalLimit);
  const known = new Set(lexical.map(({ filePath }) => filePath));
  // Places that the matches leave unused go to recent documents: with 10 matches there is room for
  // 50. The filter makes a new array, so sorting it leaves the caller's order alone.
  const recent = eligible
    .filter(({ filePath }) => !known.has(filePath))
    .sort((one, other) => other.mtimeMs - one.mtimeMs)
    .slice(0, MAX_MODEL_CANDIDATE_DOCS - lexical.length);
  const pairs = Math.min(lexical.length, recent.length);
  // The manifest is filled from the front, so this order decides who gets in when room is short.
  // Three matches and five recent ones give M1, R1, M2, R2, M3, R3, R4, R5. The empty array only
  // stands in for a missing element and vanishes in flat().
  return {
    modelCandidates: [
      ...lexical.slice(0, pairs).flatMap((document, index) => [document, recent[index] ?? []]),
      ...lexical.slice(pairs),
      ...recent.slice(pairs),
    ].flat(),
    fallbackDocs: selected.slice(0, fallbackLimit),
  };
}

export const MAX_MODEL_CANDIDATE_DOCS = 60;
const RECENT_MODEL_CANDIDATE_RESERVE = 15;

/** A line for each document, as far as there is room. */
export function formatMemoryManifest(documents: readonly AutoMemoryTopicDocument[]): {
  manifest: string;
  /**
   * In the order of the lines; a path that the model names is looked up among these.
   */
  includedDocs: AutoMemoryTopicDocument[];
} {
  const lines: string[] = [];
  const includedDocs: AutoMemoryTopicDocument[] = [];
  let size = 0;
  for (const document of documents) {
    const line = describeCandidate(document);
    // The extra byte is the line break that join puts before each line but the first, so size
    // stays equal to the byte length of the manifest.
    const added = Buffer.byteLength(line, 'utf8') + (lines.length > 0 ? 1 : 0);
    // A line that is too long is passed over, not the end of the list. With 11,900 bytes used, one
    // of 200 is left out, but a later one of 60 still fits and brings the size to 11,961.
    if (size + added > MAX_MODEL_MANIFEST_BYTES) continue;
    size += added;
    lines.push(line);
    includedDocs.push(document);
  }
  return { manifest: lines.join('\n'), includedDocs };
}

const MAX_MODEL_MANIFEST_BYTES = 12_000;
const MAX_MANIFEST_DESCRIPTION_CHARS = 512;

function describeCandidate({ type, filePath, mtimeMs, description }: AutoMemoryTopicDocument) {
  // The path stands here in full and unchanged, because the model's answer is matched against it
  // letter by letter. toISOString throws for an mtime that is no valid date.
  const line = `- [${type}] ${filePath} (${new Date(mtimeMs).toISOString()})`;
  const text = cutText(description, MAX_MANIFEST_DESCRIPTION_CHARS);
  return text ? `${line}: ${text}` : line;
}

/** Empty when there are none. */
export function buildRelevantAutoMemoryPrompt(
  documents: readonly AutoMemoryTopicDocument[],
): string {
  if (documents.length === 0) return '';
  return ['## Relevant memory', '', GUIDANCE, '', ...documents.flatMap(describeMemory)].join('\n');
}

const GUIDANCE =
  'Use these memories only when directly relevant to the current request, and verify claims about files and functions before relying on them.';

/**
 * Returns lines, not a text, so that all memories can be joined at once; the empty one at the end
 * sets off the next heading.
 */
function describeMemory(document: AutoMemoryTopicDocument): string[] {
  const { title, relativePath, filename, mtimeMs, description, body } = document;
  const note = memoryFreshnessText(mtimeMs);
  return [
    `### ${title} (${relativePath || filename})`,
    `Saved ${memoryAge(mtimeMs)}.`,
    description,
    '',
    truncateBody(body) || '_No detailed entries yet._',
    ...(note ? ['', `> NOTE: ${note}`] : []),
    '',
  ];
}

function memoryAge(mtimeMs: number): string {
  const days = memoryAgeDays(mtimeMs);
  if (days === 0) return 'today';
  return days === 1 ? 'yesterday' : `${days} days ago`;
}

function truncateBody(body: string): string {
  // normalizeBody only decides whether there is anything to show; what is shown is the body as
  // written, trimmed. An empty result makes describeMemory put its placeholder instead.
  const text = normalizeBody(body) && body.trim();
  if (text.length <= MAX_DOC_BODY_CHARS) return text;
  return `${cutText(text, MAX_DOC_BODY_CHARS)}\n\n(cut; the file has more)`;
}
