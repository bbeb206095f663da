// Which file may load which other one, as docs/architecture.md tells it. Only what remains at run
// time counts: `import type` is free in every direction.
import type { ImportLine, SourceFile } from './importLines.ts';

// Each package may load those of the rows above its own.
const packageRows = [
  /^packages\/core$/,
  /^packages\/acp-bridge$/,
  /^packages\/channels\/base$/,
  /^packages\/channels\/(?!base$)[^/]+$/,
  /^packages\/cli$/,
];

/** They run in the host app, where no other package of ours is. */
const standAlone = /^(?:mcp|skills)\//;

// The levels of the folders in a package, lowest first. The longest name that fits a file decides.
const levels: Readonly<Record<string, readonly string[][]>> = {
  'packages/core': [
    ['utils'],
    ['config/storage', 'log', 'runtime', 'secrets'],
    ['models', 'files', 'shell', 'git', 'attribution', 'telemetry'],
    ['engine/content', 'tools/base', 'sessions', 'ide', 'git/worktrees'],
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
  ],
  'packages/cli': [
    ['utils', 'i18n', 'patches', 'runtime', 'text', 'diagrams', 'richText', 'daemonClient'],
    ['config', 'hooks', 'diagnostics', 'export', 'insights', 'githubSetup', 'voice'],
    [
      'slashCommands',
      'mentions',
      'channels',
      'programOutput',
      'sideChannel',
      'sandbox',
      'peerMessaging',
      'updates',
      'housekeeping',
    ],
    ['ui', 'nonInteractive', 'acpAgent', 'serve', 'webShell'],
    ['commands'],
    ['entry', 'cli'],
  ],
};

/** Files of the second kind are loaded by those of the first at no time, not even late. */
const bans: ReadonlyArray<{
  from: RegExp;
  to: RegExp;
  exceptFrom?: RegExp;
  /** Names and pure functions among them are free. */
  exceptLeaves?: boolean;
  reason: string;
}> = [
  {
    from: /^packages\/cli\/src\/(?:ui|nonInteractive|acpAgent|serve)\//,
    to: /^packages\/cli\/src\/(?:ui|nonInteractive|acpAgent|serve)\//,
    reason:
      'Front ends stand side by side. Move what both need to a room below them, such as slashCommands or core.',
  },
  {
    from: /./,
    to: /^packages\/core\/src\/engine\/scheduler\//,
    exceptFrom: /^packages\/core\/src\/engine\/(?:conversation|scheduler)\//,
    exceptLeaves: true,
    reason: 'Calls of tools run through engine/conversation.',
  },
  {
    from: /^packages\/cli\/src\/serve\//,
    to: /^packages\/core\/src\/engine\/(?:client|chat|scheduler|conversation)\//,
    reason: 'The daemon starts agents and never is one.',
  },
];

/**
 * One room knows proxies, limits and what must not follow a redirect. The daemon's server takes sockets, too. The
 * linter keeps the global `fetch` to this room.
 */
const networkLibraries = /^(?:undici|ws|https-proxy-agent)(?:\/|$)/;
const networkRooms =
  /^(?:packages\/core\/src\/utils\/network|packages\/cli\/src\/serve|packages\/testkit|mcp|skills)\//;

/** The components of the interface do not know which toolkit draws them, and each start loads one. */
const toolkitRooms: ReadonlyArray<{ library: RegExp; room: RegExp }> = [
  { library: /^ink(?:\/|$)/, room: /^packages\/cli\/src\/ui\/renderer\// },
  { library: /^@opentui\//, room: /^packages\/cli\/src\/ui\/nativeTui\// },
];

/** They run in a browser, too. */
const withoutNode = /^packages\/cli\/src\/(?:daemonClient|webShell)\//;

/** One text for each import that breaks a rule: where, what, and how to mend it. */
export function findImportFaults(files: readonly SourceFile[]): string[] {
  const leaves = findLeaves(files);
  const wrongDirections = files.flatMap(file =>
    file.imports.flatMap(line => {
      const fault =
        judgePackages(file, line) ??
        judgeBareImports(file, line) ??
        judgeBans(file, line, leaves) ??
        judgeLevels(file, line, leaves);
      return fault ? [`${file.file}:${line.line} ${fault}`] : [];
    }),
  );
  const libraryFaults = files
    .filter(({ isTest }) => !isTest)
    .flatMap(({ file, path, libraries }) =>
      libraries.flatMap(library => judgeLibrary(path, library) ?? []).map(it => `${file} ${it}`),
    );
  const configFaults = files
    .filter(({ path, isTest, namesConfig }) => namesConfig && !isTest && !mayNameConfig(path))
    .map(
      ({ file }) =>
        `${file} names the type \`Config\`, which knows every room. Ask for what it needs: \`Pick<SessionValues, …>\` of config/values, or an interface of its own.`,
    );
  return [...wrongDirections, ...libraryFaults, ...configFaults, ...findCircles(files)];
}

function judgeBareImports(
  { isTest }: SourceFile,
  { target, isBare }: ImportLine,
): string | undefined {
  if (!isBare || isTest) return undefined;
  return `loads ${target} for what that does by itself, but the program runs a file only when something of it is used. Export a function and call it.`;
}

/**
 * Names, tables and pure functions: they load nothing but the lowest level and each other, so everybody
 * may load them.
 */
export function findLeaves(files: readonly SourceFile[]): ReadonlySet<string> {
  const leaves = new Set(files.filter(({ isTest }) => !isTest).map(({ path }) => path));
  let count: number;
  do {
    count = leaves.size;
    for (const { path, imports } of files) {
      const isLeaf = imports.every(
        ({ target, isDynamic }) =>
          !isDynamic &&
          packageOf(target) === packageOf(path) &&
          (levelOf(target) === 1 || leaves.has(target)),
      );
      if (!isLeaf) leaves.delete(path);
    }
  } while (leaves.size < count);
  return leaves;
}

/** From the rooms that decide over calls upwards, the session as a whole is what they work for. */
function mayNameConfig(path: string): boolean {
  const level = levelOf(path);
  return packageOf(path) !== 'packages/core' || level >= 6 || innerPath(path).startsWith('tools/');
}

function judgeLibrary(path: string, library: string): string | undefined {
  if (withoutNode.test(path) && library.startsWith('node:')) {
    return `loads ${library}, but runs in a browser, too.`;
  }
  if (toolkitRooms.some(it => it.library.test(library) && !it.room.test(path))) {
    return `loads ${library}. Boxes and texts come from ui/renderer/elements, whichever toolkit draws them.`;
  }
  if (!networkLibraries.test(library) || networkRooms.test(path)) return undefined;
  return `loads ${library}. Requests leave by core/utils/network: boundedFetch, networkFetch, openWebSocket.`;
}

function judgePackages(file: SourceFile, { target }: ImportLine): string | undefined {
  const from = packageOf(file.path);
  const to = packageOf(target);
  if (from === to) return undefined;
  if (to === 'packages/testkit') {
    return file.isTest ? undefined : 'loads the testkit. Only files named *.test.ts may do that.';
  }
  if (standAlone.test(from) && to === 'mcp/shared') return undefined;
  const fromRow = packageRows.findIndex(row => row.test(from));
  const toRow = packageRows.findIndex(row => row.test(to));
  if (toRow >= 0 && toRow < fromRow) return undefined;
  return `loads ${to}, but ${from} may not depend on it. Move what both need to a package that both may load, or pass it in from outside.`;
}

function judgeBans(
  { path, isTest }: SourceFile,
  { target }: ImportLine,
  leaves: ReadonlySet<string>,
): string | undefined {
  if (isTest) return undefined;
  const ban = bans.find(
    ({ from, to, exceptFrom, exceptLeaves }) =>
      from.test(path) &&
      to.test(target) &&
      !exceptFrom?.test(path) &&
      !(exceptLeaves && leaves.has(target)) &&
      roomOf(path) !== roomOf(target),
  );
  return ban && `loads ${innerPath(target)}. ${ban.reason}`;
}

function judgeLevels(
  file: SourceFile,
  { target, isDynamic }: ImportLine,
  leaves: ReadonlySet<string>,
): string | undefined {
  // What a file loads later, or only in a test, makes no layer.
  const isFree = isDynamic || file.isTest || leaves.has(target);
  if (!levels[packageOf(file.path)] || packageOf(file.path) !== packageOf(target) || isFree) {
    return undefined;
  }
  const to = levelOf(target);
  const from = levelOf(file.path);
  if (from === 0) {
    return 'lies in a folder without a level. Give it one in scripts/checks/importRules.ts.';
  }
  if (to <= from) return undefined;
  return `loads ${innerPath(target)} of level ${to} from level ${from}. Use \`import type\` and get the thing itself as an argument, or move the shared part to a lower level.`;
}

/** From 1 upwards; 0 for a folder that the table doesn't know. */
function levelOf(path: string): number {
  const inner = innerPath(path);
  const fitting = (levels[packageOf(path)] ?? [])
    .flatMap((names, index) => names.map(name => ({ name, level: index + 1 })))
    .filter(({ name }) => new RegExp(`^${name.replace('*', '\\w+')}(?:/|$)`).test(inner))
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
      const circle = [...trail.slice(start), path];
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

/** `packages/core` of `packages/core/src/utils/x`. */
function packageOf(path: string): string {
  return path.slice(0, path.indexOf('/src/'));
}

/** `packages/cli/src/ui` of `packages/cli/src/ui/text/x`. */
function roomOf(path: string): string {
  return /^.*?\/src\/[^/]*/.exec(path)?.[0] ?? path;
}

function innerPath(path: string): string {
  return path.slice(path.indexOf('/src/') + '/src/'.length);
}
