import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { build } from 'esbuild';
import { bundleOptions } from './bundle.mjs';
import { projectRoot } from './freshness.mjs';
import { sessionModules } from './sessionModules.mjs';

/** What the stages of a start begin with. A file belongs to the first stage that loads it. */
const STAGES = [
  ['scripts/cli-entry.ts'],
  ['packages/cli/src/cli.ts'],
  ['packages/cli/src/entry/defaultRoute.ts', 'packages/core/src/runtime/exitCleanup.ts'],
  ['packages/cli/src/entry/runSession.ts'],
  [
    'packages/cli/src/nonInteractive/oneShotRun.ts',
    'packages/cli/src/nonInteractive/io/textOutputAdapter.ts',
    'packages/core/src/config/operations/chatRecording.ts',
    'packages/core/src/config/operations/sessionWriter.ts',
    'packages/core/src/core/loggingContentGenerator/loggingContentGenerator.ts',
    'session-modules:node_modules/session-modules',
  ],
];

/** Loads a part of the last stage before the rest, to show itself early. */
const INTERFACE = 'packages/cli/src/ui/startInteractiveUI.tsx';

/** Not for every session, and quick as long as they load no more than they need. */
const SHORT_ROUTES =
  /^packages\/cli\/src\/(?:commands|runtime|config\/options|entry\/(?:runSubcommand|mcpFastPath|crashReport)|ui\/input)\b/;

/**
 * Keeps together what a start loads together. The bundler makes a file of its own for each set of
 * `import()`s that lead to a module; a session would begin with 170 of them, and finding and opening
 * those takes as long as starting Node.js. So whatever is loaded later first imports all of each
 * stage that it needs a part of. By then the stage is there anyway, and the sets become the same.
 *
 * @returns {Promise<import('esbuild').Plugin>}
 */
export async function startStages() {
  const imports = await readImports();
  const missing = [...STAGES.flat(), INTERFACE].filter(file => !imports.has(file));
  if (missing.length > 0) {
    throw new Error(
      `scripts/startStages.mjs names what no import() leads to: ${missing.join(', ')}`,
    );
  }
  const ofInterface = reach([INTERFACE], imports);
  /** @type {Map<string, number>} */
  const stageOf = new Map();
  const stages = STAGES.map((starts, stage) => {
    const files = [...reach(starts, imports)].filter(
      file => !stageOf.has(file) && !(stage === STAGES.length - 1 && ofInterface.has(file)),
    );
    for (const file of files) stageOf.set(file, stage);
    return files.filter(file => file.startsWith('packages/'));
  });
  const findStages = (/** @type {string} */ file) =>
    new Set([...reach([file], imports)].flatMap(each => stageOf.get(each) ?? []).sort());

  return {
    name: namespace,
    setup(build) {
      build.onResolve({ filter: /^[.@]/ }, async ({ path, kind, importer, resolveDir }) => {
        if (kind !== 'dynamic-import') return;
        const target = await build.resolve(path, {
          kind: 'import-statement',
          importer,
          resolveDir,
        });
        const file = toProjectPath(target.path);
        if (!imports.has(file) || SHORT_ROUTES.test(file)) return;
        const needed = [...findStages(file)].map(stage => `import 'stage:${stage}';`);
        if (needed.length === 0) return;
        const hasDefault = /^export default\b/m.test(readFileSync(target.path, 'utf8'));
        const names = hasDefault ? ['*', '{ default }'] : ['*'];
        return standIn(file, [...needed, ...names.map(it => `export ${it} from './${file}';`)]);
      });
      build.onResolve({ filter: /^stage:/ }, ({ path }) => {
        const files = stages[Number(path.slice('stage:'.length))] ?? [];
        return standIn(
          path.replace(':', '-'),
          files.map(file => `import './${file}';`),
        );
      });
      build.onLoad({ filter: /./, namespace }, ({ pluginData }) => ({
        contents: pluginData,
        resolveDir: projectRoot,
      }));
    },
  };
}

const namespace = 'start-stages';

/**
 * @param {string} name
 * @param {string[]} lines
 */
function standIn(name, lines) {
  // What lies in this folder is no source whose changes are watched.
  return { path: `node_modules/${name}`, namespace, pluginData: lines.join('\n') };
}

/** Which of our files import which, not counting `import()`. */
async function readImports() {
  const { metafile } = await build({
    ...bundleOptions(),
    entryPoints: ['scripts/cli-entry.ts'],
    outdir: 'build',
    splitting: true,
    plugins: [sessionModules, withoutLibraries],
  });
  return new Map(
    Object.entries(metafile.inputs).map(([file, { imports }]) => [
      file,
      imports.filter(({ kind }) => kind !== 'dynamic-import').map(({ path }) => path),
    ]),
  );
}

/** @type {import('esbuild').Plugin} */
const withoutLibraries = {
  name: 'without-libraries',
  setup(build) {
    build.onResolve({ filter: /^[^./]/ }, ({ path, kind }) =>
      kind === 'entry-point' || path.startsWith('@tarn-code/')
        ? undefined
        : { path, external: true },
    );
  },
};

/**
 * The files themselves and all that they import, those first that import least.
 *
 * @param {string[]} starts
 * @param {Map<string, string[]>} imports
 */
function reach(starts, imports) {
  const visited = new Set();
  /** @type {Set<string>} */
  const found = new Set();
  const visit = (/** @type {string} */ file) => {
    if (visited.has(file) || !imports.has(file)) return;
    visited.add(file);
    imports.get(file)?.forEach(visit);
    found.add(file);
  };
  starts.forEach(visit);
  return found;
}

function toProjectPath(/** @type {string} */ path) {
  return relative(projectRoot, path).replaceAll('\\', '/');
}
