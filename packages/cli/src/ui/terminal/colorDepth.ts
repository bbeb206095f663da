import { WriteStream } from 'node:tty';

/** Bits for the colours that the terminal draws: 1 for none, 4, 8, or 24 for all. */
export function getColorDepth(env: NodeJS.ProcessEnv = process.env): number {
  return WriteStream.prototype.getColorDepth(env);
}

/** Puts the nearest colour that the terminal has in the place of each full one. */
export function reduceColors(text: string, depth: number): string {
  if (depth < 4) return text.replace(FOREGROUND, '');
  if (depth >= 24 || !text.includes('\x1b[38;2;')) return text;
  return text.replace(FULL_COLOR, (_, red: string, green: string, blue: string) => {
    const color = [Number(red), Number(green), Number(blue)] as const;
    return depth >= 8 ? `\x1b[38;5;${toPalette(color)}m` : `\x1b[${toBasicColor(color)}m`;
  });
}

const FOREGROUND = /\x1b\[(?:3[0-79]|9[0-7]|38;[\d;]+)m/g;
const FULL_COLOR = /\x1b\[38;2;(\d+);(\d+);(\d+)m/g;

type Rgb = readonly [red: number, green: number, blue: number];

/** The palette has a cube of 6 steps for each component, and a row of greys. */
function toPalette([red, green, blue]: Rgb): number {
  if (Math.max(red, green, blue) - Math.min(red, green, blue) < 8) {
    if (red < 8) return 16;
    return red > 248 ? 231 : 232 + Math.round(((red - 8) / 247) * 24);
  }
  const [r, g, b] = [red, green, blue].map(component => Math.round((component / 255) * 5));
  return 16 + 36 * (r ?? 0) + 6 * (g ?? 0) + (b ?? 0);
}

function toBasicColor([red, green, blue]: Rgb): number {
  const brightest = Math.max(red, green, blue);
  if (brightest < 64) return 30;
  const bits = [red, green, blue].map((component, bit) =>
    component > brightest / 2 ? 1 << bit : 0,
  );
  return (brightest > 191 ? 90 : 30) + bits.reduce((sum, bit) => sum + bit, 0);
}
