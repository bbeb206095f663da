/**
 * The label of an "always" choice in another language. What it covers stands behind a colon and stays:
 * "Always Allow in project: run 'npm test' commands".
 */
export function localizedScopedAlwaysLabel(
  label: string,
  stockLabel: string,
  localizedLabel: string,
): string | undefined {
  if (label === stockLabel) return localizedLabel;
  const start = `${stockLabel}: `;
  return label.startsWith(start) ? `${localizedLabel}：${label.slice(start.length)}` : undefined;
}
