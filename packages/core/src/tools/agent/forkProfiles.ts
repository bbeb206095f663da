/** Named sets of tools with a hint, for forks that a project starts again and again. */
import path from 'node:path';
import { validateForkToolList } from '../../agents/fork/forkToolList.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { parseFrontMatter, splitFrontMatter } from '../../utils/text/frontMatter.ts';

export interface ForkProfile {
  tools: readonly string[];
  promptHint: string;
}

/** Fails with what the model can put right. */
export function loadForkProfile(projectRoot: string, name: string): ForkProfile {
  // The name is checked before it becomes part of a path. It can hold neither dots nor slashes
  // after that, so the file lies directly in the profile folder.
  const fault = findNameFault(name);
  if (fault) throw new Error(`fork_profile ${fault}.`);
  const file = path.join(projectRoot, '.tarn', 'fork-profiles', `${name}.md`);
  let text: string;
  try {
    text = readRegularText(file);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) {
      throw new Error(`Fork profile "${name}" was not found at ${file}.`);
    }
    throw new Error(`Failed to read fork profile "${name}": ${getErrorMessage(error)}`);
  }
  // Line ends are unified before the split, with `\r\n` turned into one `\n` and not two.
  const { frontMatter = '', body } = splitFrontMatter(text.replace(/\r\n?/g, '\n'));
  const { tools } = parseFrontMatter(frontMatter);
  const toolFault = validateForkToolList(tools);
  if (toolFault) throw new Error(`Fork profile "${name}": "tools" ${toolFault}.`);
  // Whatever passes the check without being an array becomes an empty list, so callers can rely on
  // `tools` being one.
  return { tools: Array.isArray(tools) ? tools : [], promptHint: body.trim() };
}

/**
 * Gives the end of a sentence that the caller begins with `fork_profile`.
 */
function findNameFault(name: unknown): string | undefined {
  if (typeof name !== 'string' || name === '' || name.trim() !== name) {
    return 'must be a non-empty string without surrounding whitespace';
  }
  if (name.length < 2 || name.length > 50) return 'must be between 2 and 50 characters';
  // The first and last characters must be letters or digits: `a-b_c` passes, `-ab` and `ab_`
  // don't.
  return /^[A-Za-z0-9](?:[A-Za-z0-9_-]*[A-Za-z0-9])?$/.test(name)
    ? undefined
    : 'may contain only letters, numbers, hyphens, and underscores, without a leading or trailing separator';
}
