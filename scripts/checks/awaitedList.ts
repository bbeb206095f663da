import type { Unreached } from './reachability.ts';

/** What is built ahead of its use, by who will use it. */
export type AwaitedList = Map<string, Unreached[]>;

/** Reads headings, and below each lines such as "- `path/of/file.ts`: oneName, another". */
export function readAwaited(text: string): AwaitedList {
  const [, ...sections] = text.split(/^## /m);
  return new Map(
    sections.map(section => {
      const lines = section.matchAll(/^- `(?<file>[^`]+)`(?:: (?<names>.*))?$/gm);
      const things = Array.from(lines, ({ groups }) => ({
        file: groups?.['file'] ?? '',
        names: groups?.['names']?.split(', ') ?? [],
      }));
      return [section.slice(0, section.indexOf('\n')), things];
    }),
  );
}

export function writeAwaited(list: AwaitedList): string {
  const sections = [...list]
    .filter(([, things]) => things.length > 0)
    .map(([user, things]) => `## ${user}\n\n${things.map(describeUnreached).sort().join('\n')}\n`);
  return [INTRODUCTION, ...sections].join('\n');
}

const INTRODUCTION = `# Built, and not in use yet

Each heading says who will use what stands below it. \`npm run check\` takes out what has come into use,
and fails for anything else that no program reaches.
`;

export function describeUnreached({ file, names }: Unreached): string {
  return `- \`${file}\`${names.length > 0 ? `: ${names.join(', ')}` : ''}`;
}

/**
 * What of the list is still out of use. Where a whole file was awaited and a part of it has come into
 * use, the other part is awaited still.
 */
export function keepUnreached(list: AwaitedList, unreached: readonly Unreached[]): AwaitedList {
  const update = ({ file, names }: Unreached): Unreached[] => {
    const now = unreached.find(thing => thing.file === file);
    if (!now || names.length === 0) return now ? [now] : [];
    const remaining = names.filter(name => now.names.includes(name));
    return remaining.length > 0 ? [{ file, names: remaining }] : [];
  };
  return new Map([...list].map(([user, things]) => [user, things.flatMap(update)]));
}

/** What no program reaches and nobody awaits. */
export function findUnexpected(list: AwaitedList, unreached: readonly Unreached[]): Unreached[] {
  const awaited = new Set([...list.values()].flat().flatMap(toKeys));
  return unreached.flatMap(thing => {
    if (toKeys(thing).every(key => awaited.has(key))) return [];
    return [{ ...thing, names: thing.names.filter(name => !awaited.has(`${thing.file}#${name}`)) }];
  });
}

function toKeys({ file, names }: Unreached): string[] {
  return names.length > 0 ? names.map(name => `${file}#${name}`) : [file];
}
