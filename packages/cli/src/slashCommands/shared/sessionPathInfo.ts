/**
 * Lays out titled groups of labelled values as plain text, with indented entries and an empty line
 * between groups.
 */
export interface SessionPathInfo {
  sections: ReadonlyArray<{
    title: string;
    entries: ReadonlyArray<{ label: string; value: string }>;
  }>;
}

export function formatSessionPathInfo({ sections }: SessionPathInfo): string {
  return sections
    .map(({ title, entries }) =>
      [`${title}:`, ...entries.map(({ label, value }) => `  ${label}: ${value}`)].join('\n'),
    )
    .join('\n\n');
}
