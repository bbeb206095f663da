// Which file may load which other one, as docs/architecture.md tells it. Only what remains at run
// time counts: `import type` is free in every direction.
import type { ImportLine, SourceFile } from './importLines.ts';

// Each package may load those of the rows above its own.
const packageRows = [
  /^core$/,
  /^acp-bridge$/,
  /^channels\/base$/,
  /^channels\/(?!base$)[^/]+$/,
  /^cli$/,
];

// The levels of the folders in core, lowest first. The longest name that fits a file decides.
const coreLevels = [
  ['utils'],
  ['config/storage', 'log', 'runtime', 'secrets'],
  ['models', 'files', 'shell', 'git', 'attribution', 'telemetry'],
  ['engine/content', 'tools/base', 'sessions', 'ide'],
  [
    'engine/contentGenerator',
    'engine/*ContentGenerator',
    'engine/retry',
    'engine/transport',
    'engine/oauth',
    'engine/prompts',
    'engine/outputStyles',
    'engine/sideRequests',
  ],
  ['hooks', 'permissions'],
  ['engine'],
  ['mcp', 'skills', 'goals', 'scheduling', 'peerMessaging'],
  ['agents', 'extensions', 'lsp', 'memory', 'workflows', 'engine/speculation'],
  ['tools'],
  ['config'],
];

/** One text for each import that breaks a rule: where, what, and how to mend it. */
export function findImportFaults(files: readonly SourceFile[]): string[] {
  const leaves = new Set(files.filter(file => file.isLeaf).map(file => file.path));
  const wrongDirections = files.flatMap(file =>
    file.imports.flatMap(line => {
      const fault = judgePackages(file, line) ?? judgeLevels(file, line, leaves);
      return fault ? [`packages/${file.file}:${line.line} ${fault}`] : [];
    }),
  );
  return [...wrongDirections, ...findCircles(files)];
}

function judgePackages(file: SourceFile, { target }: ImportLine): string | undefined {
  const from = packageOf(file.path);
  const to = packageOf(target);
  if (from === to) return undefined;
  if (to === 'testkit') {
    return file.isTest ? undefined : 'loads the testkit. Only files named *.test.ts may do that.';
  }
  const fromRow = packageRows.findIndex(row => row.test(from));
  const toRow = packageRows.findIndex(row => row.test(to));
  if (toRow >= 0 && toRow < fromRow) return undefined;
  return `loads ${to}, but ${from} may not depend on it. Move what both need to a package that both may load, or pass it in from outside.`;
}

function judgeLevels(
  file: SourceFile,
  { target, isDynamic }: ImportLine,
  leaves: ReadonlySet<string>,
): string | undefined {
  // What a file loads later, or only in a test, makes no layer.
  if (packageOf(file.path) !== 'core' || isDynamic || file.isTest || leaves.has(target)) {
    return undefined;
  }
  const to = levelOf(target);
  if (file.isLeaf) {
    if (to === 1) return undefined;
    return `is a leaf and loads ${innerPath(target)}, which is none. Pass in what it needs, or take away its first line \`// leaf\`.`;
  }
  const from = levelOf(file.path);
  if (from === 0) return 'lies in a folder without a level. Give it one in scripts/importRules.ts.';
  if (to <= from) return undefined;
  return `loads ${innerPath(target)} of level ${to} from level ${from}. Use \`import type\` and get the thing itself as an argument, or move the shared part to a lower level.`;
}

/** From 1 upwards; 0 for a folder that the table doesn't know. */
function levelOf(path: string): number {
  const inner = innerPath(path);
  const fitting = coreLevels
    .flatMap((names, index) => names.map(name => ({ name, level: index + 1 })))
    .filter(({ name }) => new RegExp(`^${name.replace('*', '\\w+')}/`).test(inner))
    .sort((a, b) => b.name.length - a.name.length);
  return fitting[0]?.level ?? 0;
}

/** Files that load each other have no order in which they can start. */
function findCircles(files: readonly SourceFile[]): string[] {
  const byPath = new Map(files.filter(file => !file.isTest).map(file => [file.path, file]));
  const circles: string[] = [];
  const finished = new Set<string>();
  const trail: string[] = [];

  const visit = (path: string) => {
    if (finished.has(path)) return;
    const start = trail.indexOf(path);
    if (start >= 0) {
      const circle = [...trail.slice(start), path].map(each => `packages/${each}`);
      circles.push(
        `${circle.join('\n  -> ')}\n  is a circle. Move what they share to a file of its own, or use \`import type\`.`,
      );
      return;
    }
    trail.push(path);
    for (const each of byPath.get(path)?.imports ?? []) {
      if (!each.isDynamic) visit(each.target);
    }
    trail.pop();
    finished.add(path);
  };
  for (const path of byPath.keys()) visit(path);
  return circles;
}

/** `core` of `core/src/utils/x`, `channels/base` of `channels/base/src/x`. */
function packageOf(path: string): string {
  return path.slice(0, path.indexOf('/src/'));
}

function innerPath(path: string): string {
  return path.slice(path.indexOf('/src/') + '/src/'.length);
}
