import { resolveColor } from '../../themes/colorNames.ts';

/** In a form that the terminal draws; nothing for an agent to which its user has given none. */
export function getColorForDisplay(color: unknown): string | undefined {
  return typeof color === 'string' && color && color !== 'auto' ? resolveColor(color) : undefined;
}
