/*
 * Checks the text of a skill file and rewrites the one front matter line that keeps the model from
 * invoking the skill. Both start from the same split, which refuses a text without front matter.
 * The functions work on strings alone, so reading and writing the file is up to the caller.
 */
import { parseSkillContent } from '@tarn-code/core/skills/parseSkill';
import type { SkillLevel } from '@tarn-code/core/skills/skillConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { splitFrontMatter } from '@tarn-code/core/utils/text/frontMatter';
import { invalidParams } from '../requestErrors.ts';

export interface SkillMarkdown {
  frontMatter: string;
  body: string;
}

export function splitSkillMarkdown(text: string): SkillMarkdown {
  // The byte order mark and CRLF line ends are gone from here on, so a text put together again
  // from these parts has plain \n.
  const { frontMatter, body } = splitFrontMatter(
    text.replace(/^\ufeff/, '').replace(/\r\n?/g, '\n'),
  );
  if (frontMatter === undefined) {
    throw invalidParams('Invalid skill file: missing YAML frontmatter');
  }
  return { frontMatter, body };
}

/** Fails when the file holds no skill that could be used, or another one than is meant. */
export function parseSkill(text: string, path: string, level: SkillLevel, slug: string): void {
  splitSkillMarkdown(text);
  let name: string;
  try {
    ({ name } = parseSkillContent(text, path, level));
  } catch (error) {
    throw invalidParams(`Invalid skill file: ${getErrorMessage(error)}`);
  }
  if (name === slug) return;
  throw invalidParams(`Skill name "${name}" does not match requested slug "${slug}"`);
}

/** Says in the file whether the model may use the skill by itself. */
export function setSkillFrontmatterEnabled(text: string, isEnabled: boolean): string {
  const { frontMatter, body } = splitSkillMarkdown(text);
  const lines = frontMatter.split('\n');
  // Only a key at the start of a line counts, not an indented one. Enabling removes that line
  // whatever its value; disabling overwrites it, or adds it after the last line that isn't blank.
  const place = lines.findIndex(line => /^disable-model-invocation\s*:/.test(line));
  if (isEnabled) {
    if (place >= 0) lines.splice(place, 1);
  } else if (place >= 0) lines[place] = SWITCHED_OFF;
  else lines.splice(lines.findLastIndex(line => line.trim() !== '') + 1, 0, SWITCHED_OFF);
  return ['---', ...lines, '---', body].join('\n');
}

const SWITCHED_OFF = 'disable-model-invocation: true';
