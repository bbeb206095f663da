import { existsSync, readFileSync, unlinkSync } from 'node:fs';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** What the process that started this one had to say. Its file is read once and deleted. */
export function getStartupWarnings(): string[] {
  const file = process.env['TARN_CODE_WARNINGS_FILE'];
  if (!file) return [];
  let warnings: string[];
  try {
    if (!existsSync(file)) return [];
    warnings = readFileSync(file, 'utf8')
      .split(/\r?\n/)
      .filter(line => line.trim());
  } catch (error) {
    return [`Error checking/reading warnings file: ${getErrorMessage(error)}`];
  }
  try {
    unlinkSync(file);
  } catch {
    warnings.push('Warning: Could not delete temporary warnings file.');
  }
  return warnings;
}
