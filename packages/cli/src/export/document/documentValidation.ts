/*
 * Checks a finished document and throws an `ExportTranscriptDocumentError` with a code for the
 * first rule it breaks. The cheap limits on depth and length come first, because the later steps
 * serialize and walk the value and need it to be finite. Then come the total size, the schema, and
 * a search for forbidden names and home paths, the last two in parts with pauses between them. A
 * document that passes is remembered and not checked again, so it must not be changed afterwards.
 */
import { createBreather } from '@tarn-code/core/utils/async/breathe';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { SchemaValidator } from '@tarn-code/core/utils/json/schemaValidator';
import { containsUnredactedHomePath } from '../redaction/homePaths.ts';
import { isSafeDisplayUrl } from '../redaction/links.ts';
import { EXPORT_TRANSCRIPT_LIMITS_V1 } from './documentBudget.ts';
import { EXPORT_DOCUMENT_SCHEMA } from './documentSchema.ts';
import {
  ExportTranscriptDocumentError,
  measureBlocks,
  serializedEnvelopeBytes,
} from './envelope.ts';

/**
 * A second net behind the schema, which already refuses these names as unknown members. It takes
 * effect should the schema ever admit one of them.
 */
const FORBIDDEN_NAMES: ReadonlySet<string> = new Set([
  'rawInput',
  'rawOutput',
  'toolCall',
  'details',
  'locations',
  'meta',
  'sessionId',
  'sourceRecordIds',
  'eventId',
  'serverTimestamp',
  'promptId',
  'branchRecordId',
  'debugReason',
]);
const PATH_NAMES: ReadonlySet<string> = new Set([
  'path',
  'cwd',
  'origin',
  'projectName',
  'repository',
]);
/**
 * Base64 contains slashes, so picture data could look like a path by chance.
 */
const IMAGE_NAMES: ReadonlySet<string> = new Set(['data', 'thumbnailUrl']);

/** The last look before a document leaves the machine: what fails here is written nowhere. */
export async function assertExportTranscriptDocumentV1(value: unknown): Promise<void> {
  if (isRecord(value) && passed.has(value)) return;
  assertDepthAndArrayBudgets(value, 0, new Set());
  // Anything that is no record ends up without `blocks` and is refused just below.
  const { blocks, ...rest } = isRecord(value) ? value : {};
  if (!isRecord(value) || !Array.isArray(blocks)) {
    throw new ExportTranscriptDocumentError('schema_validation_failed');
  }
  // The document with an empty list, plus the end of the last block, is the size of the whole
  // without serializing it in one go.
  const size = serializedEnvelopeBytes({ ...rest, blocks: [] });
  if (size + ((await measureBlocks(blocks)).at(-1) ?? 0) > MAX_BYTES) {
    throw new ExportTranscriptDocumentError('envelope_budget_exceeded');
  }
  // Part by part, since a long session would keep everything else waiting.
  const breathe = createBreather();
  // The first round runs even without blocks, so that the metadata of an empty document is checked
  // too. With 120 blocks the parts begin at 0, 50 and 100.
  for (let start = 0; start === 0 || start < blocks.length; start += PART) {
    // Each part is a complete small document, so the schema applies to it unchanged.
    const part = { ...rest, blocks: blocks.slice(start, start + PART) };
    if (SchemaValidator.validate(EXPORT_DOCUMENT_SCHEMA, part) !== null) {
      throw new ExportTranscriptDocumentError('schema_validation_failed');
    }
    assertNoForbiddenFields(part, undefined);
    await breathe();
  }
  // Reached only when nothing has thrown, so a refused document is looked at again next time.
  passed.add(value);
}

/** Documents don't change once they are made, so each is looked at once. */
const passed = new WeakSet<object>();
const PART = 50;
const MAX_BYTES = EXPORT_TRANSCRIPT_LIMITS_V1.maxEnvelopeBytes;

/**
 * `path` holds only the ancestors of the value. An object that appears in two places is therefore
 * fine, while one that contains itself is refused.
 */
function assertDepthAndArrayBudgets(value: unknown, depth: number, path: Set<unknown>): void {
  const { maxObjectDepth, maxArrayLength, maxObjectProperties } = EXPORT_TRANSCRIPT_LIMITS_V1;
  // The root has depth 0, and plain values count as well: whatever lies at depth 33 is refused.
  if (depth > maxObjectDepth) throw new ExportTranscriptDocumentError('object_depth_exceeded');
  if (typeof value !== 'object' || value === null) return;
  if (path.has(value)) throw new ExportTranscriptDocumentError('cyclic_envelope');
  const isList = Array.isArray(value);
  const members: unknown[] = isList ? value : Object.values(value);
  if (members.length > (isList ? maxArrayLength : maxObjectProperties)) {
    const code = isList ? 'array_budget_exceeded' : 'object_property_budget_exceeded';
    throw new ExportTranscriptDocumentError(code);
  }
  path.add(value);
  for (const member of members) assertDepthAndArrayBudgets(member, depth + 1, path);
  path.delete(value);
}

function assertNoForbiddenFields(value: unknown, name: string | undefined): void {
  if (typeof value === 'string') {
    if (name !== undefined && IMAGE_NAMES.has(name)) return;
    // A repository may be a plain name, but if it is given as a web address it has to be one that
    // may be shown.
    if (name === 'repository' && /^https?:/i.test(value) && !isSafeDisplayUrl(value)) {
      throw new ExportTranscriptDocumentError('schema_validation_failed');
    }
    const isDecoded = name === undefined || !PATH_NAMES.has(name);
    if (!containsUnredactedHomePath(value, isDecoded)) return;
    throw new ExportTranscriptDocumentError('home_path_forbidden');
  }
  if (Array.isArray(value)) {
    // Members of a list keep the name of the list, so the rules for that name hold for them too.
    for (const member of value) assertNoForbiddenFields(member, name);
  } else if (isRecord(value)) {
    for (const [key, member] of Object.entries(value)) {
      if (FORBIDDEN_NAMES.has(key)) throw new ExportTranscriptDocumentError('forbidden_field');
      assertNoForbiddenFields(member, key);
    }
  }
}
