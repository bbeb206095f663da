import { readFileSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { resolvePath } from '../../utils/resolvePath.ts';
import { createCustomTheme, validateCustomTheme } from './customTheme.ts';
import type { ColorsTheme, Theme } from './theme.ts';

const logger = createDebugLogger('THEME');

const MAX_THEME_FILE_BYTES = 64 * 1024;

/** Whether the name of a theme means a file. */
export function isPath(name: string): boolean {
  return /^(?:\.{0,2}|~|[a-z]:)[\\/]/i.test(name) || name.endsWith('.json');
}

/** The file holds in JSON what a custom theme is in the settings. */
export function loadThemeFromFile(path: string, base: ColorsTheme): Theme | undefined {
  try {
    const file = resolvePath(path);
    const stats = statSync(file);
    // A pipe or a device would never end.
    if (!stats.isFile() || stats.size > MAX_THEME_FILE_BYTES) {
      throw new Error('A theme is a regular file of at most 64 KiB.');
    }
    const { theme, error, warning } = validateCustomTheme(JSON.parse(readFileSync(file, 'utf8')));
    if (!theme) throw new Error(error);
    if (warning) logger.warn(`Theme "${path}": ${warning}`);
    return createCustomTheme(basename(path, '.json'), theme, base);
  } catch (error) {
    logger.warn(`Failed to load the theme file "${path}":`, error);
    return undefined;
  }
}
