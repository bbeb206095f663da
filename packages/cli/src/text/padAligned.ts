export type Alignment = 'left' | 'center' | 'right';

export function padAligned(
  content: string,
  displayWidth: number,
  targetWidth: number,
  alignment: Alignment,
): string {
  const padding = Math.max(0, targetWidth - displayWidth);
  const before =
    alignment === 'center' ? Math.floor(padding / 2) : alignment === 'right' ? padding : 0;
  return ' '.repeat(before) + content + ' '.repeat(padding - before);
}
