import { execFile } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join, posix } from 'node:path';
import { promisify } from 'node:util';
import { libraries } from './entryPoints.mjs';
import { projectRoot } from './freshness.mjs';

const library = libraries['dist/client'];

/** Where programs in TypeScript find what the client library offers, in the published package. */
export const clientTypes = `./dist/types/${toDeclaration(library)}`;

/**
 * Describes the client library for the type checker of other programs: the declarations of its sources, and of what
 * these mention.
 *
 * @param {string} packageFolder
 */
export async function declareClient(packageFolder) {
  const build = join(projectRoot, 'build');
  mkdirSync(build, { recursive: true });
  const work = mkdtempSync(join(build, 'types-'));
  try {
    await writeDeclarations(work);
    const texts = collectDeclarations(work);
    const outputs = [...texts].map(([source, text]) => ({
      path: join(packageFolder, 'dist', 'types', toDeclaration(source)),
      contents: Buffer.from(text),
    }));
    return { sources: [...texts.keys()], outputs };
  } catch (error) {
    // Termux has no compiler. Who builds the program there only misses the declarations.
    if (process.platform !== 'android') throw error;
    return { sources: [], outputs: [] };
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

/** @param {string} work */
async function writeDeclarations(work) {
  const sources = (/** @type {string} */ name) => [join(projectRoot, 'packages', name, 'src', '*')];
  const config = {
    extends: join(projectRoot, 'tsconfig.json'),
    compilerOptions: {
      noEmit: false,
      declaration: true,
      emitDeclarationOnly: true,
      // `npm run check` has done that.
      noCheck: true,
      allowJs: false,
      checkJs: false,
      outDir: work,
      rootDir: projectRoot,
      typeRoots: [join(projectRoot, 'node_modules', '@types')],
      // Found in `node_modules`, they would be taken for libraries of others and left out.
      paths: {
        '@tarn-code/core/*': sources('core'),
        '@tarn-code/acp-bridge/*': sources('acp-bridge'),
      },
    },
    files: [join(projectRoot, library)],
    include: [],
  };
  const path = join(work, 'tsconfig.json');
  writeFileSync(path, JSON.stringify(config));
  const compiler = createRequire(import.meta.url).resolve('typescript/package.json');
  await promisify(execFile)(process.execPath, [join(dirname(compiler), 'bin', 'tsc'), '-p', path]);
}

/**
 * Follows the mentions from one source to the next.
 *
 * @param {string} work
 */
function collectDeclarations(work) {
  /** @type {Map<string, string>} */
  const texts = new Map();
  const open = [library];
  for (let source = open.pop(); source !== undefined; source = open.pop()) {
    if (texts.has(source)) continue;
    const folder = posix.dirname(source);
    const text = readFileSync(join(work, source.replace(/\.ts$/, '.d.ts')), 'utf8');
    const rewritten = text.replace(MENTION, (all, before, quote, target) => {
      const mentioned = findSource(folder, target);
      if (mentioned === undefined) return all;
      open.push(mentioned);
      const path = posix.relative(folder, mentioned).replace(/\.ts$/, '.mjs');
      return `${before}${quote}${path.startsWith('.') ? path : `./${path}`}${quote}`;
    });
    texts.set(source, rewritten);
  }
  return texts;
}

/** `from './answers/prompts.ts'` and `import("@tarn-code/core/utils/json/isRecord")`. */
const MENTION = /(\bfrom |\bimport\()(['"])([^'"]+)\2/g;

/**
 * @param {string} folder
 * @param {string} target
 */
function findSource(folder, target) {
  if (target.startsWith('.')) return posix.join(folder, target);
  const [, name, path] = /^@tarn-code\/([^/]+)\/(.+)$/.exec(target) ?? [];
  return name === undefined ? undefined : `packages/${name}/src/${path}.ts`;
}

/** @param {string} source */
function toDeclaration(source) {
  return source.replace(/\.ts$/, '.d.mts');
}
