/**
 * A code for a camera, drawn from the text that shows it in a terminal: there, each sign is two fields, one above the
 * other, and a sign that is drawn is a light one.
 */
export function ScanCode({ text, label }: { text: string; label: string }) {
  const lines = text.split('\n');
  const width = Math.max(...lines.map(line => line.length));
  const dark = lines.flatMap((line, row) =>
    Array.from(line.padEnd(width), (sign, column) => [
      ...(sign === '█' || sign === '▀' ? [] : [`M${column} ${2 * row}h1v1h-1z`]),
      // The code is a square, so the last line may be half empty.
      ...(sign === '█' || sign === '▄' || 2 * row + 1 >= width
        ? []
        : [`M${column} ${2 * row + 1}h1v1h-1z`]),
    ]).flat(),
  );
  return (
    <svg
      class="scan"
      role="img"
      aria-label={label}
      viewBox={`0 0 ${width} ${width}`}
      shape-rendering="crispEdges"
    >
      <path d={dark.join('')} />
    </svg>
  );
}
