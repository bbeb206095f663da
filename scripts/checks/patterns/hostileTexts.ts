import { type Part, parsePattern } from './parsePattern.ts';

/** `before` once, then `unit` over and over, then what no pattern expects. */
export interface HostileText {
  before: string;
  unit: string;
}

/**
 * Texts on which a pattern may work for long: each of its repetitions goes on and on, alone, behind what
 * must stand before it, or beginning anew again and again, as in `<!--<!--<!--`.
 */
export function listHostileTexts(source: string, flags: string): HostileText[] {
  const alternatives = parsePattern(source);
  const letters = chooseLetters(alternatives, flags.replace(/[gy]/g, ''));
  const texts = new Map<string, HostileText>();
  const add = (before: string, unit: string): void => {
    if (unit !== '') texts.set(JSON.stringify([before, unit]), { before, unit });
  };

  const visit = (parts: Part[], start: string): void => {
    let before = start;
    for (const part of parts) {
      for (const inner of part.alternatives ?? []) visit(inner, before);
      if (part.max > MANY) {
        for (const unit of listUnits(part, letters)) {
          add('', unit);
          add(before, unit);
          add('', before + unit);
        }
      }
      if (part.min > 0) before += sample(part, letters);
    }
    // What begins again and again, but never ends.
    add('', before);
  };
  for (const parts of alternatives) visit(parts, '');
  return [...texts.values()];
}

export function writeHostileText({ before, unit }: HostileText, length: number): string {
  return `${before}${unit.repeat(Math.ceil(length / unit.length))}\u0001\n\u0001`;
}

/** Fewer repetitions than this cost little. */
const MANY = 2000;

/** The letters that an atom matches. */
type Letters = Map<string, string[]>;

/** Of letters that no atom of the pattern tells apart, one is enough. */
function chooseLetters(alternatives: Part[][], flags: string): Letters {
  const atoms = new Map<string, RegExp>();
  const collect = (parts: Part[]): void => {
    for (const { atom, alternatives: inner = [] } of parts) {
      if (atom !== undefined) atoms.set(atom, new RegExp(`^(?:${atom})$`, flags));
      inner.forEach(collect);
    }
  };
  alternatives.forEach(collect);

  const kinds = new Map<string, string>();
  for (const letter of [...LETTERS, ...[...atoms.keys()].filter(atom => atom.length <= 2)]) {
    // What begins a line counts as different, even when no atom cares.
    const kind = [LINE_END, ...atoms.values()].map(atom => Number(atom.test(letter))).join('');
    if (!kinds.has(kind)) kinds.set(kind, letter);
  }
  const chosen = [...kinds.values()];
  return new Map([...atoms].map(([atom, test]) => [atom, chosen.filter(one => test.test(one))]));
}

const LINE_END = /^[\n\r]$/;
const LETTERS = [
  ...'aA0 \n\t-_./',
  ...Array.from({ length: 94 }, (_, index) => String.fromCharCode(33 + index)),
  ...'\r\u001b\u0080é中。',
];

function listUnits(part: Part, letters: Letters): string[] {
  if (part.atom !== undefined) return letters.get(part.atom) ?? [];
  return (part.alternatives ?? []).map(parts => sampleAll(parts, letters));
}

function sampleAll(parts: Part[], letters: Letters): string {
  return parts.map(part => (part.min > 0 ? sample(part, letters) : '')).join('');
}

function sample(part: Part, letters: Letters): string {
  const one =
    part.atom !== undefined
      ? (letters.get(part.atom)?.[0] ?? '')
      : sampleAll(part.alternatives?.[0] ?? [], letters);
  return one.repeat(Math.min(part.min, 50));
}
