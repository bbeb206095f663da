/** What the transcript can prove for a goal: what tools have shown and the user has said, not claims. */
import type { Part } from '../engine/content/contentTypes.ts';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { getRecordProvenance } from '../sessions/records/recordKinds.ts';
import { projectUserTranscriptForDisplay } from '../sessions/replay/userDisplay.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import type { EarlierResult } from '../tools/base/toolTypes.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { readMember } from '../utils/json/members.ts';
import { cutText, cutTextStart } from '../utils/text/formatters.ts';
import {
  type GoalRecord,
  type GoalTurnPermit,
  type ProofKind,
  parseGoalContext,
} from './goalState.ts';

/**
 * Characters are limited first and bytes after that. For text outside ASCII the byte limit can be
 * the one that decides.
 */
export const CATALOG_PREVIEW_LIMIT = 400;
export const CATALOG_PREVIEW_BYTE_LIMIT = 800;
export const CHECKPOINT_CONTENT_BYTE_LIMIT = 16 * 1024;
export const CHECKPOINT_CONTENT_TRUNCATION_MARKER = '\n[... the rest was left out]';

type RecordEvidenceProvenance = 'real_user' | 'assistant_output' | 'tool_result';
export type EvidenceProvenance = RecordEvidenceProvenance | 'goal_checkpoint';

/**
 * The proof kind follows from the provenance alone. Checkpoint claims are missing here because
 * each brings its own kind.
 */
const PROOF_KIND_OF: Readonly<Record<RecordEvidenceProvenance, ProofKind>> = {
  real_user: 'user_statement',
  assistant_output: 'assistant_claim',
  tool_result: 'tool_observation',
};

export interface GoalEvidenceCatalogEntry {
  uuid: string;
  provenance: EvidenceProvenance;
  turnId: string;
  preview: string;
  proofKind: ProofKind;
}

export interface GoalEvidenceCatalog {
  entries: GoalEvidenceCatalogEntry[];
  /** Turns that have worked for the goal since the evidence begins, the oldest first. */
  turnIds: string[];
}

export interface GoalEvidenceItem {
  uuid: string;
  provenance: EvidenceProvenance;
  turnId: string;
  proofKind: ProofKind;
  content: string;
}

/**
 * Thrown by collectLineageTurnIds when the turns of a goal cannot be put in a reliable order. The
 * code tells the two cases apart.
 */
export class EvidenceSourceUnavailableError extends Error {
  override readonly name = 'EvidenceSourceUnavailableError';
  readonly code: 'malformed_turn_context' | 'turn_reentry';

  constructor(code: EvidenceSourceUnavailableError['code'], message: string) {
    super(message);
    this.code = code;
  }
}

type GoalIdentity = Pick<GoalRecord, 'goalId' | 'revision'>;
/**
 * The identity decides which records belong to the goal. The cursor and the checkpoint decide
 * where reading begins and what comes before it.
 */
type EvidenceGoal = GoalIdentity & Pick<GoalRecord, 'evidenceCursor' | 'evidenceCheckpoint'>;

/**
 * Checkpoint claims come first, then the records after the cursor in transcript order. A broken
 * chain of turns makes the whole call throw, so there is no catalog with only some of the turns.
 */
export function buildEvidenceCatalog(
  records: readonly ChatRecord[],
  goal: EvidenceGoal,
): GoalEvidenceCatalog {
  const cursorIndex = findCursor(records, goal);
  // Filled while the records are walked, so a call has to come before its output. If the call lies
  // before the cursor, the preview shows the tool's name without arguments.
  const calls = new Map<string, string>();
  return {
    entries: [
      ...checkpointCatalogEntries(goal),
      ...records.slice(cursorIndex + 1).flatMap(record => {
        noteCalls(record, calls);
        return catalogEvidence(record, goal, calls) ?? [];
      }),
    ],
    turnIds: collectLineageTurnIds({ records, goal }, cursorIndex),
  };
}

/** What the transcript will say of results that the model is just about to get. */
export function toEvidenceRecords(
  results: readonly EarlierResult[],
  { goalId, revision, turnId }: GoalTurnPermit,
): ChatRecord[] {
  // The tools that read and update the goal are left out, so their answers do not become evidence
  // for it. The others get the type, message and goal context that identifyEvidence looks at.
  return results
    .filter(({ toolName }) => toolName !== ToolNames.GET_GOAL && toolName !== ToolNames.UPDATE_GOAL)
    .map(({ recordId, parts }) => ({
      uuid: recordId,
      parentUuid: null,
      sessionId: '',
      timestamp: '',
      type: 'tool_result',
      cwd: '',
      version: '',
      message: { role: 'user', parts: [...parts] },
      goalContext: { goalId, revision, turnId },
    }));
}

/** -1 when the record is not there any more: then all that names the goal counts. */
export function findCursor(
  records: readonly ChatRecord[],
  { evidenceCursor }: Pick<GoalRecord, 'evidenceCursor'>,
): number {
  // Callers slice from this index plus one, so -1 takes in the whole list and a found record is
  // itself left out.
  return records.findIndex(({ uuid }) => uuid === evidenceCursor.recordId);
}

function catalogEvidence(
  record: ChatRecord,
  goal: GoalIdentity,
  calls: ReadonlyMap<string, string>,
): GoalEvidenceCatalogEntry | undefined {
  const source = identifyEvidence(record, goal);
  // A record without any text to show gives an empty preview and is left out of the catalog.
  const preview = source && evidencePreview(record, source.provenance, calls);
  return preview ? { ...source, preview } : undefined;
}

/**
 * Answers from the parts alone, without rendering any text. A tool result counts as soon as it has
 * a response, even an empty one. Thoughts do not count.
 */
export function hasCatalogEligibleEvidence(record: ChatRecord, goal: GoalIdentity): boolean {
  const source = identifyEvidence(record, goal);
  return (
    source !== undefined &&
    (record.message?.parts ?? []).some(
      part =>
        (!part.thought && Boolean(part.text?.trim())) ||
        (source.provenance === 'tool_result' && part.functionResponse?.response !== undefined),
    )
  );
}

/** Turns records into evidence with all of its text, one after the other. */
export class EvidenceReader {
  private readonly goal: GoalIdentity;
  /** What tools were called with, by the id of the call. Some providers use an id again and again. */
  private readonly calls = new Map<string, string>();

  constructor(goal: GoalIdentity) {
    this.goal = goal;
  }

  /** Given every record, also those that prove nothing: an output says little without its command. */
  read(record: ChatRecord): GoalEvidenceItem | undefined {
    // Comes before the identity check, because calls have to be remembered even from records that
    // are no evidence themselves.
    noteCalls(record, this.calls);
    const source = identifyEvidence(record, this.goal);
    const content = source && evidenceContent(record, source.provenance, this.calls);
    return content ? { ...source, content } : undefined;
  }
}

function noteCalls({ message }: ChatRecord, calls: Map<string, string>): void {
  for (const { functionCall } of message?.parts ?? []) {
    // A later call with the same id replaces the earlier one. An output therefore gets the right
    // arguments only if records are read in order.
    if (functionCall?.id) calls.set(functionCall.id, describeArguments(functionCall.args));
  }
}

function describeArguments(args: unknown): string {
  const text = stringify(args);
  // Long arguments, such as the content of a file to write, would otherwise crowd out the output
  // they introduce.
  return text.length > MAX_ARGUMENTS ? `${cutText(text, MAX_ARGUMENTS)}…` : text;
}

const MAX_ARGUMENTS = 600;

export function checkpointEvidenceItems({ evidenceCheckpoint }: EvidenceGoal): GoalEvidenceItem[] {
  // The turn id is made from the checkpoint's id, so a claim does not pass for evidence from one
  // of the transcript's turns. Without a checkpoint the list is empty.
  return (evidenceCheckpoint?.claims ?? []).map(({ id, proofKind, claim }) => ({
    uuid: id,
    provenance: 'goal_checkpoint',
    proofKind,
    content: claim,
    turnId: `checkpoint:${evidenceCheckpoint?.checkpointId}`,
  }));
}

export function checkpointCatalogEntries(goal: EvidenceGoal): GoalEvidenceCatalogEntry[] {
  // A claim is cut at its end only, unlike a transcript record, which keeps both its beginning and
  // its end.
  return checkpointEvidenceItems(goal).map(({ content, ...source }) => ({
    ...source,
    preview: capPreviewBytes(cutText(content, CATALOG_PREVIEW_LIMIT), CATALOG_PREVIEW_BYTE_LIMIT),
  }));
}

function identifyEvidence(record: ChatRecord, { goalId, revision }: GoalIdentity) {
  const context = parseGoalContext(record.goalContext);
  // The revision has to match as well. An edit of the goal raises it, and records from before then
  // no longer count.
  if (context?.goalId !== goalId || context.revision !== revision) return undefined;
  const provenance = readEvidenceProvenance(record);
  if (!provenance) return undefined;
  const { uuid } = record;
  return { uuid, provenance, turnId: context.turnId, proofKind: PROOF_KIND_OF[provenance] };
}

/** A record that says something else of itself than it is proves nothing. */
function readEvidenceProvenance(record: ChatRecord): RecordEvidenceProvenance | undefined {
  const { type, subtype } = record;
  const provenance = getRecordProvenance(record);
  // A user record may have this one subtype. Records of the agent and of tools may have none.
  const isTyped = !subtype || subtype === 'mid_turn_user_message';
  if (provenance === 'real_user' && type === 'user' && isTyped) return provenance;
  if (provenance === 'assistant_output' && type === 'assistant' && !subtype) return provenance;
  if (provenance === 'tool_result' && type === 'tool_result' && !subtype) return provenance;
  return undefined;
}

// Texts

function evidencePreview(
  record: ChatRecord,
  provenance: EvidenceProvenance,
  calls: ReadonlyMap<string, string>,
): string {
  const text = evidenceContent(record, provenance, calls);
  return capPreviewBytes(shorten(text), CATALOG_PREVIEW_BYTE_LIMIT);
}

/** What was run stands at the start of an output, and what came of it at the end. */
function shorten(text: string): string {
  if (text.length <= CATALOG_PREVIEW_LIMIT) return text;
  // For a limit of 400 each half gets 199 characters, which makes 399 with the ellipsis between
  // them.
  const half = Math.floor(CATALOG_PREVIEW_LIMIT / 2) - 1;
  return `${cutText(text, half)}…${cutTextStart(text, half)}`;
}

export function evidenceContent(
  record: ChatRecord,
  provenance: EvidenceProvenance,
  calls?: ReadonlyMap<string, string>,
): string {
  const { displayText, parts } = getShownParts(record, provenance);
  // Only a user's record can have a display text, and it then replaces the parts altogether.
  if (displayText) return displayText.trim();
  return parts
    .flatMap(part => [
      part.thought ? '' : (part.text ?? ''),
      provenance === 'tool_result' ? renderFunctionResponse(part, calls) : '',
    ])
    .filter(Boolean)
    .join('\n')
    .trim();
}

function getShownParts(
  record: ChatRecord,
  provenance: EvidenceProvenance,
): { displayText?: string | undefined; parts: readonly Part[] } {
  if (provenance === 'real_user') return projectUserTranscriptForDisplay(record);
  return { parts: record.message?.parts ?? [] };
}

function renderFunctionResponse(
  { functionResponse }: Part,
  calls: ReadonlyMap<string, string> = new Map(),
): string {
  const { id = '', name, response } = functionResponse ?? {};
  if (response === undefined) return '';
  // A string under `output` is shown as it is. Any other response is shown whole, as JSON.
  const output = readMember(response, 'output');
  const call = [name, calls.get(id)].filter(Boolean).join(' ');
  return `${call}: ${typeof output === 'string' ? output : stringify(response)}`;
}

function stringify(value: unknown): string {
  try {
    // JSON.stringify gives undefined for a value such as undefined and throws on a cycle. Both end
    // as an empty text, so one odd value does not stop the catalog.
    return JSON.stringify(value) ?? '';
  } catch {
    return '';
  }
}

/** The longest beginning that fits, in whole characters. */
export function capPreviewBytes(value: string, limit: number): string {
  if (Buffer.byteLength(value) <= limit) return value;
  let end = Math.min(limit, Buffer.byteLength(value));
  const bytes = Buffer.from(value);
  // Steps back over UTF-8 continuation bytes, so no character is cut in two. With 300 characters
  // of three bytes each and a limit of 800, it goes from 800 to 798 and keeps 266 characters.
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--;
  return bytes.toString('utf8', 0, end);
}

export function capCheckpointContent(content: string, limit = CHECKPOINT_CONTENT_BYTE_LIMIT) {
  if (Buffer.byteLength(content) <= limit) return content;
  // The marker takes 28 bytes, so with the default of 16384 there are 16356 left for content, and
  // the result stays within the limit. A limit given by a caller has to be larger than the marker.
  const room = limit - Buffer.byteLength(CHECKPOINT_CONTENT_TRUNCATION_MARKER);
  return capPreviewBytes(content, room) + CHECKPOINT_CONTENT_TRUNCATION_MARKER;
}

// Turns

export function collectLineageTurnIds(
  { records, goal }: { records: readonly ChatRecord[]; goal: GoalIdentity },
  cursorIndex: number,
): string[] {
  // Holds each turn once, in the order in which it first appears.
  const turnIds: string[] = [];
  for (const { uuid, goalContext } of records.slice(cursorIndex + 1)) {
    const context = parseGoalContext(goalContext);
    if (!context) {
      // A context that cannot be parsed matters only if it names this goal and revision. Other
      // records, including those without a context, are skipped.
      if (!namesGoal(goalContext, goal)) continue;
      throw new EvidenceSourceUnavailableError(
        'malformed_turn_context',
        `Goal-owned transcript record ${uuid} has malformed turn context.`,
      );
    }
    const { goalId, revision, turnId } = context;
    // Records of one turn stand next to each other, so comparing with the last id folds them into
    // one entry.
    if (goalId !== goal.goalId || revision !== goal.revision || turnId === turnIds.at(-1)) continue;
    // Turns t1, t2, t1 end up here: t1 is not the last id but is already known. Since the last
    // three turns are judged by position, a turn that comes back would make that order
    // meaningless.
    if (turnIds.includes(turnId)) {
      throw new EvidenceSourceUnavailableError(
        'turn_reentry',
        `Goal turn ${turnId} re-enters the active transcript lineage.`,
      );
    }
    turnIds.push(turnId);
  }
  return turnIds;
}

function namesGoal(context: unknown, { goalId, revision }: GoalIdentity): boolean {
  return isRecord(context) && context['goalId'] === goalId && context['revision'] === revision;
}

/** An obstacle that came three times has to show in what tools and the user have said, not in words. */
export function repeatedBlockerCoverageCatalogued({
  turnIds,
  entries,
}: Pick<GoalEvidenceCatalog, 'turnIds' | 'entries'>): boolean {
  // With fewer than three turns, just those are asked for.
  const required = turnIds.slice(-3);
  const current = required.at(-1);
  // For turns a, b and c, both a and b need an entry that is not the agent's own. For c, the
  // current turn, any entry will do, but there has to be one.
  return required.every(turnId =>
    entries.some(
      entry =>
        entry.turnId === turnId && (turnId === current || entry.provenance !== 'assistant_output'),
    ),
  );
}
