/*
 * Turns a quoted old text and its replacement into the full new text of a file, or into an error
 * worded for the model. The file is read first, then text and strings are brought to the same kind
 * of line ends, and nothing is matched for the edit itself before the check that the model knows
 * the file. findFault then has to rule out a missing or ambiguous quote, because the replacement
 * that follows makes no such check. Expected failures come back in the result, while other
 * exceptions reach the caller.
 */
import { stat } from 'node:fs/promises';
import { locateFile } from '../../files/fileSystemService.ts';
import { hintAtNeighbours } from '../../files/missingFile.ts';
import { hideUsedKeys, MASK } from '../../secrets/usedKeys.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { countLineFeeds } from '../../utils/text/largeText.ts';
import { StructuredToolError } from '../base/toolBase.ts';
import { ToolErrorType } from '../base/toolTypes.ts';
import { findLinesLike, showCurrentPlace } from './currentPlace.ts';
import { applyReplacement, findMatchedSlices, normalizeEditStrings } from './editMatching.ts';
import {
  type CurrentText,
  checkModelKnows,
  type FileChangeConfig,
  readCurrentText,
  toWorkingLines,
} from './fileChange.ts';

export interface EditParams {
  file_path: string;
  old_string: string;
  new_string: string;
  replace_all?: boolean;
}

export interface CalculatedEdit {
  /** Null when there is no file. Lines end in LF, unless the file has both kinds. */
  currentContent: string | null;
  /**
   * Equal to currentContent when there is an error, or empty when that is null.
   */
  newContent: string;
  meta?: CurrentText['meta'];
  /** The model's own strings fitted the file as they were. */
  isAsGiven?: boolean;
  error?: { raw: string; type: ToolErrorType };
}

/** Works out what an edit makes of the file as it is now. Writes nothing. */
export async function calculateEdit(
  config: FileChangeConfig,
  filePath: string,
  params: EditParams,
  signal?: AbortSignal,
): Promise<CalculatedEdit> {
  let current: CurrentText | undefined;
  const place = await locateFile(config, filePath);
  // Taken before the text is read: if the file changes in between, shown lines are recorded with
  // the older status, not with one newer than the text. Without a status no lines are shown.
  const status = await stat(place, { bigint: true }).catch(() => undefined);
  try {
    current = await readCurrentText(config, filePath, signal);
  } catch (error) {
    // Only errors that carry a tool error type can become a result.
    if (!(error instanceof StructuredToolError)) throw error;
    return createEditFailure(null, getErrorMessage(error), error.type);
  }
  const meta = current?.meta;
  // Null means no file and stays distinct from an empty one, for which a quote that isn't found
  // gets another message.
  const text = current ? toWorkingLines(current.content, meta) : null;
  const oldString = toWorkingLines(params.old_string, meta);
  const newString = toWorkingLines(params.new_string, meta);
  const read = await checkModelKnows(config, filePath, 'editing', signal);
  if (!read.ok) {
    const all = params.replace_all ?? false;
    // Showing the lines also records them as read, so a repeated call can pass the check. Without
    // lines to show, the plain message is used.
    const lines =
      status && text && showCurrentPlace(config, filePath, status, text, oldString, all);
    return createEditFailure(null, lines ? `${read.reason} ${lines}` : read.rawMessage, read.type);
  }

  // Covers a missing file as well as an empty one: with no text to quote, the new string becomes
  // the whole content.
  if (!text && oldString === '') return { currentContent: text, newContent: newString, meta };
  if (text === null) {
    // Who may not look into the folder learns no names from it.
    const isOpen = config.getWorkspaceContext().isPathWithinWorkspace(filePath);
    const hint = isOpen ? hintAtNeighbours(filePath, config.getTargetDir()) : '';
    return createEditFailure(
      null,
      `${filePath} does not exist.${hint} To create it, leave old_string empty, or use write_file.`,
      ToolErrorType.FILE_NOT_FOUND,
    );
  }
  const fault = findFault(
    config,
    filePath,
    text,
    oldString,
    newString,
    params.replace_all ?? false,
  );
  if (fault) return createEditFailure(text, fault, ToolErrorType.INVALID_TOOL_PARAMS);
  const applied = normalizeEditStrings(text, oldString, newString);
  const newContent = applyReplacement(text, applied.oldString, applied.newString, false);
  // Different strings can still change nothing: if the file has “hi” in curly quotes, the model
  // quotes it with straight ones and asks for curly ones, the result is the text as it was.
  if (newContent === text)
    return createEditFailure(text, SAME_TEXT, ToolErrorType.INVALID_TOOL_PARAMS);
  // Compared with the raw parameters, so a conversion by toWorkingLines counts as a difference
  // too.
  const isAsGiven =
    applied.oldString === params.old_string && applied.newString === params.new_string;
  return { currentContent: text, newContent, meta, isAsGiven };
}

function findFault(
  config: FileChangeConfig,
  filePath: string,
  text: string,
  oldString: string,
  newString: string,
  replaceAll: boolean,
): string | undefined {
  if (oldString === '') {
    return `${filePath} already has text, so old_string must not be empty. To replace the whole file, use write_file.`;
  }
  if (oldString === newString) return SAME_TEXT;
  const matches = findMatchedSlices(text, oldString);
  const slice = matches[0]?.slice;
  if (slice === undefined) {
    // Both conditions are needed: the mask in the quote explains the failure only if the text
    // really has something that gets hidden.
    if (oldString.includes(MASK) && hideUsedKeys(text) !== text) {
      return `old_string was not found in ${filePath}. Where it says ${MASK}, the file holds a key of the user, which is not shown to you. Leave that place out of old_string and new_string.`;
    }
    const place = findLinesLike(config, filePath, text, oldString);
    if (place) return `old_string was not found in ${filePath}. ${place}`;
    return `old_string was not found in ${filePath}. Read the file again and quote its text exactly, with its indentation.`;
  }
  // The found text may stand elsewhere as a part of longer lines, and would be replaced there too.
  const places = slice === oldString ? matches.length : text.split(slice).length - 1;
  // For the quote "a\nb", the text "a \nb\nxa \nb" has one matching run of lines, but its slice "a
  // \nb" stands there twice, so the count is 2. Overlaps count as well: "aa" is found twice in
  // "aaa".
  const count = Math.max(matches.length, places);
  if (!replaceAll) {
    if (count === 1) return undefined;
    return `old_string was found ${count} times in ${filePath}${listLines(text, slice)}. Add lines around it until it stands there only once, or set replace_all to change all of them.`;
  }
  // One literal replacement must cover every match. For "-x" in a text with "–x" and "—x" there
  // are two matches but only one place with the first slice, so replace_all is refused.
  if (places === matches.length && matches.every(match => match.slice === slice)) return undefined;
  return `The ${count} places in ${filePath} that look like old_string differ in blanks or special characters. Change them one by one, with their exact text.`;
}

/** So that no search is needed to tell the places apart. */
function listLines(text: string, slice: string): string {
  const numbers: number[] = [];
  let place = text.indexOf(slice);
  while (place >= 0 && numbers.length < MAX_LISTED_PLACES) {
    numbers.push(countLineFeeds(text, place) + 1);
    // Goes on behind the whole slice, so overlapping places and other spellings are not listed.
    // With fewer than two numbers the message goes without a list.
    place = text.indexOf(slice, place + slice.length);
  }
  return numbers.length > 1 ? `, first on the lines ${numbers.join(', ')}` : '';
}

const MAX_LISTED_PLACES = 5;

function createEditFailure(
  currentContent: string | null,
  raw: string,
  type: ToolErrorType,
): CalculatedEdit {
  return { currentContent, newContent: currentContent ?? '', error: { raw, type } };
}

const SAME_TEXT = 'old_string and new_string are the same, so there is nothing to change.';
