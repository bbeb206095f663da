import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { parseFrontMatter, splitFrontMatter } from '@tarn-code/core/utils/text/frontMatter';
import { normalizeContent } from '@tarn-code/core/utils/text/sanitizeText';

/** What a command file says. */
export interface CommandText {
  /** Absent when the file has no header, or an empty one. */
  frontMatter?: Record<string, unknown>;
  prompt: string;
}

export function parseMarkdownCommand(content: string): CommandText {
  const { frontMatter = '', body } = splitFrontMatter(normalizeContent(content));
  const prompt = body.trim();
  return frontMatter.trim() ? { frontMatter: parseFrontMatter(frontMatter), prompt } : { prompt };
}

/** Fails with a reason that names the file. */
export async function readCommandFile(path: string): Promise<CommandText> {
  const text = readRegularText(path, MAX_COMMAND_BYTES);
  if (!path.endsWith('.toml')) return parseMarkdownCommand(text);
  try {
    return await parseTomlCommand(text);
  } catch (error) {
    throw new Error(`${path}: ${getErrorMessage(error)}`);
  }
}

/** The older form, which few people still have. */
async function parseTomlCommand(text: string): Promise<CommandText> {
  const { parse } = await import('smol-toml');
  const { prompt, ...frontMatter } = parse(normalizeContent(text));
  if (typeof prompt !== 'string') throw new Error('There is no text named "prompt".');
  return { frontMatter, prompt: prompt.trim() };
}

const MAX_COMMAND_BYTES = 1024 * 1024;
