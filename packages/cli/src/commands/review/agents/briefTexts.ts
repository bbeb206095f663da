/** The texts of the briefs. They lie beside the skill that sends the reviewers out. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { shippedFolderPath } from '@tarn-code/core/runtime/shippedFiles';

/** By its name there, such as `1a` or `rules/shell`. */
export function briefText(name: string): string {
  const known = texts.get(name);
  if (known !== undefined) return known;
  const folder = join(shippedFolderPath('skills/bundled'), 'review', 'briefs');
  const text = readFileSync(join(folder, `${name}.md`), 'utf8').trim();
  texts.set(name, text);
  return text;
}

const texts = new Map<string, string>();
