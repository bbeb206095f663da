/**
 * Picks a linter from the lower-cased path alone, trying workflow files first, then Dockerfile
 * names, then shell extensions; a path that fits none gives undefined.
 */
export type LinterName = 'shellcheck' | 'hadolint' | 'actionlint';

/** Which linter knows a file, by its path. */
export function pathTool(path: string): LinterName | undefined {
  const lower = path.toLowerCase();
  if (/(?:^|\/)\.github\/workflows\/.{0,1000}\.ya?ml$/.test(lower)) return 'actionlint';
  const name = lower.slice(lower.lastIndexOf('/') + 1);
  if (name === 'dockerfile' || name.endsWith('.dockerfile') || name.startsWith('dockerfile.')) {
    return 'hadolint';
  }
  return /\.(?:sh|bash|ksh|dash)$/.test(lower) ? 'shellcheck' : undefined;
}
