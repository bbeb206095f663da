/**
 * Follows the results of tools to where they leave the program: to an editor, or as lines for another
 * one. Only looks on; a failure here costs no result.
 */
import {
  type BoundaryArtifact,
  type DiagnosticValue,
  isToolResultBoundaryDiagnosticsEnabled,
  observeToolResultBoundary,
} from '../../engine/content/resultBoundaryDiagnostics.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readMember, readText } from '../../utils/json/members.ts';

/**
 * What a projection leaves for the wire step, which sees only the finished message and could not
 * tell whether the result was changed.
 */
interface Projection {
  mutated: boolean;
  artifact: BoundaryArtifact;
  sessionId: string | undefined;
}

// Written messages are not kept alive.
const projectedAcpUpdates = new WeakMap<object, Projection>();
/**
 * Keyed by the object itself: a copy of an update has no entry here.
 */
const updateArtifacts = new WeakMap<object, BoundaryArtifact>();
const projectedMessages = new WeakMap<object, Projection>();

/**
 * Looked up in the _meta of a result, before the result's own list of updates.
 */
export const LOAD_REPLAY_META_KEY = 'tarnLoadReplay';

/**
 * Used where no artifact was registered for an update or handed in by the caller.
 */
const UNDECIDED: BoundaryArtifact = { state: 'undecided', kinds: [] };

export function registerUpdateArtifact(update: object, artifact: BoundaryArtifact): void {
  updateArtifacts.set(update, artifact);
}

/** `wire` is the object that is sent, where that is another one. */
export function observeAcpToolResultProjection(
  input: object,
  output: object,
  sessionId: string,
  wire: unknown = output,
): void {
  attempt(() => {
    if (readText(input, 'sessionUpdate') !== 'tool_call_update') return;
    // The same wire object is not observed again as long as its entry waits for the wire step.
    if (isRecord(wire) && projectedAcpUpdates.has(wire)) return;
    // Compares identity, not content: a copy with equal fields counts as mutated.
    const mutated = input !== output;
    const artifact = updateArtifacts.get(input) ?? UNDECIDED;
    const toolCallId = readText(input, 'toolCallId');
    const common = { sessionId, ...(toolCallId && { toolCallId }), mutated, artifacts: [artifact] };
    const taken = [
      observeToolResultBoundary({
        stage: 'acp_projection_input',
        ...common,
        // Given as a function, so nothing is gathered from the update at this point.
        values: () => acpToolResultValues(input),
      }),
      observeToolResultBoundary({
        stage: 'acp_projection_output',
        ...common,
        values: () => acpToolResultValues(output),
      }),
    ];
    // If neither stage was taken, nothing is noted, and the wire step stays silent about this
    // result too. The entry hangs on the wire object, because that is the one found inside the
    // message later.
    if (taken.includes(true) && isRecord(wire)) {
      projectedAcpUpdates.set(wire, { mutated, artifact, sessionId });
    }
  });
}

/**
 * The texts of the content come first, in their order, then rawOutput if it is a text. Two text
 * entries and a text as rawOutput give three values; a diff entry gives none, as it has no inner
 * content.
 */
export function acpToolResultValues(update: unknown): DiagnosticValue[] {
  if (readText(update, 'sessionUpdate') !== 'tool_call_update') return [];
  const content = readMember(update, 'content');
  const texts = (Array.isArray(content) ? content : []).flatMap(
    entry => readText(readMember(entry, 'content'), 'text') ?? [],
  );
  const rawOutput = readText(update, 'rawOutput');
  return [
    ...texts.map((value): DiagnosticValue => ({ representation: 'acp_content', value })),
    ...(rawOutput === undefined
      ? []
      : [{ representation: 'acp_raw_output', value: rawOutput } as const]),
  ];
}

/** Right before a message to a client is written. */
export function observeAcpToolResultWire(message: unknown): void {
  // Asked first, so that with diagnostics off a message is neither searched nor serialized here.
  if (!isToolResultBoundaryDiagnosticsEnabled()) return;
  attempt(() => {
    const updates = acpWireUpdates(message).filter(update => projectedAcpUpdates.has(update));
    if (updates.length === 0) return;
    // This is the size of the whole message, so updates that travel together all report the same
    // number.
    const wireUtf8Bytes = Buffer.byteLength(JSON.stringify(message));
    for (const update of updates) {
      const projection = projectedAcpUpdates.get(update);
      // Removed before it is reported, so an update that is written again is not reported twice.
      projectedAcpUpdates.delete(update);
      // Happens when the same object stands twice in one message: the filter above let both
      // through, and the first pass has removed the entry.
      if (!projection) continue;
      const { sessionId, mutated, artifact } = projection;
      observeToolResultBoundary({
        stage: 'acp_wire',
        sessionId,
        toolCallId: readText(update, 'toolCallId'),
        wireUtf8Bytes,
        mutated,
        artifacts: [artifact],
        values: () => acpToolResultValues(update),
      });
    }
  });
}

/** The updates that one message to a client carries. */
function acpWireUpdates(message: unknown): object[] {
  if (readText(message, 'method') === 'session/update') {
    return keepObjects([readMember(readMember(message, 'params'), 'update')]);
  }
  // A response may carry many updates. The list under the replay key wins over the one in the
  // result, and events are looked at only if what was chosen is not an array.
  const result = readMember(message, 'result');
  const replay = readMember(readMember(result, '_meta'), LOAD_REPLAY_META_KEY);
  const updates = readMember(replay, 'updates') ?? readMember(result, 'updates');
  if (Array.isArray(updates)) return keepObjects(updates);
  const events = readMember(result, 'events');
  return Array.isArray(events) ? keepObjects(events.map(event => readMember(event, 'data'))) : [];
}

/**
 * Drops what is missing, such as the undefined that comes from a notification without an update.
 */
function keepObjects(values: readonly unknown[]): object[] {
  return values.filter(isRecord);
}

export function observeHeadlessToolResultProjection(
  message: { session_id: string },
  input: string,
  output: string,
  toolCallId: string,
  artifact: BoundaryArtifact = UNDECIDED,
): void {
  attempt(() => {
    const { session_id: sessionId } = message;
    // Unlike the objects of the other projection, these texts are compared by content.
    const mutated = input !== output;
    const common = { sessionId, toolCallId, mutated, artifacts: [artifact] };
    const describe = (value: string): DiagnosticValue[] => [
      { representation: 'headless_content', value },
    ];
    const taken = [
      observeToolResultBoundary({
        stage: 'headless_projection_input',
        ...common,
        values: describe(input),
      }),
      observeToolResultBoundary({
        stage: 'headless_projection_output',
        ...common,
        values: describe(output),
      }),
    ];
    // The wire step must be given this same message object, or it won't find the entry.
    if (taken.includes(true)) projectedMessages.set(message, { mutated, artifact, sessionId });
  });
}

/** Right before a line is written, and before a document with all messages of a run. */
export function observeHeadlessToolResultWire(messages: readonly object[], frame: string): void {
  attempt(() => {
    const known = messages.filter(message => projectedMessages.has(message));
    if (known.length === 0) return;
    const projections = known.flatMap(message => projectedMessages.get(message) ?? []);
    const results = known.flatMap(headlessToolResults);
    const ids = results.flatMap(result => readText(result, 'tool_use_id') ?? []);
    const sessions = new Set(projections.map(({ sessionId }) => sessionId));
    const [toolCallId] = ids;
    // One observation covers the whole frame. Two noted messages of the same session with one
    // result each give that sessionId, both ids in toolCallIds, the two artifacts, and mutated if
    // either was changed. If the sessions differ, none is named.
    observeToolResultBoundary({
      stage: 'headless_wire',
      ...(sessions.size === 1 && { sessionId: [...sessions][0] }),
      ...(results.length === 1 && toolCallId !== undefined && { toolCallId }),
      ...(results.length > 1 && { toolCallIds: ids }),
      wireUtf8Bytes: Buffer.byteLength(frame),
      mutated: projections.some(({ mutated }) => mutated),
      artifacts: projections.map(({ artifact }) => artifact),
      values: results.flatMap((result): DiagnosticValue[] => {
        // A result whose content is not a text still counts among the results, but adds no value.
        const value = readText(result, 'content');
        return value === undefined ? [] : [{ representation: 'headless_content', value }];
      }),
    });
    // Each message belongs to the first frame that is observed with it: a closing document with
    // the same objects no longer finds them. If the observation throws, the entries stay.
    for (const message of known) projectedMessages.delete(message);
  });
}

function headlessToolResults(message: object): unknown[] {
  const content = readMember(readMember(message, 'message'), 'content');
  if (!Array.isArray(content)) return [];
  return content.filter(block => readText(block, 'type') === 'tool_result');
}

/**
 * Catches only what is thrown synchronously; a rejected promise would get past it. A failure skips
 * the rest of the callback, so a projection that fails half-way notes nothing for the wire step.
 */
function attempt(run: () => void): void {
  try {
    run();
  } catch {
    // Diagnostics must not cost the output.
  }
}
