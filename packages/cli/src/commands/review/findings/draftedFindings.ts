/** What the model hands in as the result of a review. It was drafted, so each field is looked at. */
import {
  FINDING_BASELINES,
  FINDING_CONFIDENCES,
  FINDING_DIRECTIONS,
  FINDING_SEVERITIES,
  FINDING_SOURCES,
} from '@tarn-code/core/tools/findings';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { ArgumentError } from '../lib/stepArguments.ts';
import { readGivenText } from '../lib/stepFiles.ts';
import { isSafeRepositoryRelativePath } from '../lib/validators.ts';
import { type FindingLocation, type ReviewFinding, shortenSummary } from './findingsReport.ts';

/**
 * The draft brings no id of its own; whatever it writes under `id` is not taken over.
 */
export type DraftedFinding = Omit<ReviewFinding, 'id'>;

export interface Draft {
  findings: DraftedFinding[];
  state: Record<string, unknown>;
}

/** A list of findings, or `{ findings, state }`. */
export function readDraft(value: unknown): Draft {
  const listed = isRecord(value) ? value['findings'] : value;
  // A bare list has an empty state, and so has an object whose `state` is missing or null. Another
  // kind of state is refused below.
  const state = isRecord(value) ? (value['state'] ?? {}) : {};
  if (!Array.isArray(listed) || !isRecord(state)) {
    throw new ArgumentError(
      'the draft must be a JSON array of findings, or an object with `findings` and `state`',
    );
  }
  // The first faulty finding throws, so a draft is taken as a whole or not at all.
  return { findings: listed.map(readFinding), state };
}

function readFinding(entry: unknown, index: number): DraftedFinding {
  if (!isRecord(entry)) throw fault(index, `it is ${JSON.stringify(entry)}, not an object`);
  const choose = <Value extends string>(key: string, values: readonly Value[]) =>
    readChoice(entry, key, values, index);
  const severity = choose('severity', FINDING_SEVERITIES);
  if (!severity) throw fault(index, '"severity" is missing');
  // Both texts are required. The cast is needed because `map` forgets that two keys give exactly
  // two texts.
  const [summary, failureScenario] = ['summary', 'failureScenario'].map(key => {
    const text = readLine(entry, key, index);
    if (text === undefined) throw fault(index, `"${key}" is missing`);
    return text;
  }) as [string, string];
  const [source, direction, baseline] = [
    choose('source', FINDING_SOURCES),
    choose('direction', FINDING_DIRECTIONS),
    choose('baseline', FINDING_BASELINES),
  ];
  // Optional fields are spread in below only when they have a value, so that an absent field
  // leaves no key with `undefined` behind. Confidence is the exception: without one it is `high`.
  const reportedAs = stringArray(entry, 'reportedAs', index);
  return {
    severity,
    confidence: choose('confidence', FINDING_CONFIDENCES) ?? 'high',
    locations: readLocations(entry, index),
    summary,
    shortSummary: shortenSummary(summary, readLine(entry, 'shortSummary', index)),
    failureScenario,
    ...(source && { source }),
    ...(direction && { direction }),
    ...(baseline && { baseline }),
    ...(reportedAs && { reportedAs }),
  };
}

/**
 * The index counts from 0, as in the array of the draft.
 */
function fault(index: number, what: string): ArgumentError {
  return new ArgumentError(`finding at index ${index}: ${what}.`);
}

function readChoice<Value extends string>(
  entry: Record<string, unknown>,
  key: string,
  values: readonly Value[],
  index: number,
): Value | undefined {
  // A null is turned into `undefined`, so models that write null for "nothing" are treated as if
  // they had left the field out.
  const given = entry[key] ?? undefined;
  const value = values.find(it => it === given);
  // A value that is given but unknown goes on to the error. Falling back silently would turn a
  // misspelt confidence into `high`, for instance.
  if (value || given === undefined) return value;
  throw fault(
    index,
    `"${key}" is ${JSON.stringify(given)}; expected one of ${values.map(it => JSON.stringify(it)).join(', ')}`,
  );
}

function readLine(entry: Record<string, unknown>, key: string, index: number): string | undefined {
  const value = entry[key] ?? undefined;
  if (value === undefined) return undefined;
  // A blank text is not the same as a missing one: it throws even where the field is optional.
  if (typeof value === 'string' && value.trim() !== '') return value.trim();
  throw fault(index, `"${key}" must be a text, got ${JSON.stringify(value)}`);
}

/** Many write `file`, `line` and `anchor` of a single place into the finding itself. */
function readLocations(entry: Record<string, unknown>, index: number): FindingLocation[] {
  // Without `locations` the finding itself is read as its only place, since it has the same three
  // keys. With neither `locations` nor `file` the list is empty, which is allowed.
  const listed = entry['locations'] ?? (entry['file'] === undefined ? [] : [entry]);
  if (!Array.isArray(listed)) throw fault(index, '"locations" must be a list');
  return listed.map((location: unknown) => {
    if (!isRecord(location)) throw fault(index, 'each location must be an object with "file"');
    // One leading `./` goes before the path is checked, so `./src/a.ts` is stored as `src/a.ts`.
    const file = readLine(location, 'file', index)?.replace(/^\.\//, '');
    if (file === undefined || !isSafeRepositoryRelativePath(file)) {
      throw fault(index, `"file" must be a path in the repository, got ${JSON.stringify(file)}`);
    }
    const line = location['line'] ?? undefined;
    // Zero, negative numbers, fractions and numbers written as text such as "12" are all refused;
    // null counts as missing.
    if (line !== undefined && !(Number.isSafeInteger(line) && Number(line) > 0)) {
      throw fault(index, `"line" must be a positive number, got ${JSON.stringify(line)}`);
    }
    const anchor = location['anchor'] ?? undefined;
    if (anchor !== undefined && typeof anchor !== 'string') {
      throw fault(index, `"anchor" must be a text, got ${JSON.stringify(anchor)}`);
    }
    // A blank anchor is left out. Any other is kept untrimmed, with the indentation of the code it
    // quotes.
    return {
      file,
      ...(line !== undefined && { line: Number(line) }),
      ...(anchor?.trim() && { anchor }),
    };
  });
}

function stringArray(
  entry: Record<string, unknown>,
  key: string,
  index: number,
): string[] | undefined {
  const value = entry[key] ?? undefined;
  if (value === undefined) return undefined;
  if (Array.isArray(value) && value.every(it => typeof it === 'string' && it.trim() !== '')) {
    // An empty list says no more than a missing one, so both end as `undefined` and the finding
    // gets no `reportedAs`.
    return value.length === 0 ? undefined : value;
  }
  throw fault(
    index,
    `"${key}" must be an array of non-empty strings, got ${JSON.stringify(value)}`,
  );
}

/** `-` means standard input. */
export function readJson(path: string, what: string): unknown {
  // The name begins with a capital because it opens the message about bad JSON. The message about
  // a failed read has it in the middle and lowers it.
  const name = path === '-' ? `The ${what}` : `The ${what} file at ${JSON.stringify(path)}`;
  let text: string;
  try {
    text = readGivenText(path);
  } catch (error) {
    // An `ArgumentError` already says what is wrong with the call and passes unchanged. Other
    // failures get the name of the input added and stay ordinary errors.
    if (error instanceof ArgumentError) throw error;
    throw new Error(`Could not read ${name.replace('The', 'the')}: ${getErrorMessage(error)}`);
  }
  try {
    return JSON.parse(text);
  } catch (error) {
    // Broken JSON is the fault of what was handed in, hence an `ArgumentError` and not a plain
    // one.
    throw new ArgumentError(`${name} is not valid JSON: ${getErrorMessage(error)}`);
  }
}
