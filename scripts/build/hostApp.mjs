import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { bundleOptions, filesBehind, readManifest } from './bundle.mjs';
import { hostApp } from './entryPoints.mjs';
import { isFresh, projectRoot, recordFreshness, replaceFile } from './freshness.mjs';

/** What the host app on the phone carries: an extension with tool servers and a skill. */
const folder = join(projectRoot, 'build', 'host-app');

/** The tool servers by the names under which the agent knows them. */
const servers = {
  'browser-webview': 'mcp/browser-webview-mcp.mjs',
  'device-screen': 'mcp/device-screen-mcp.mjs',
  devloop: 'mcp/devloop-bridge.mjs',
  homework: 'mcp/homework-mcp-server.mjs',
};

const texts = { 'skills/pptx/SKILL.md': 'skills/pptx/SKILL.md' };

/** Builds the folder if a source or the version changed since the last time. */
export async function buildHostAppWhenNeeded() {
  const record = join(projectRoot, 'build', 'host-app.json');
  const { version } = readManifest('packages/cli/package.json');
  if (isFresh(record, version)) return;

  const startedAt = Date.now();
  const { outputFiles, metafile } = await build({
    ...bundleOptions(),
    entryPoints: hostApp,
    outdir: folder,
    // With this ending no `package.json` above can change how the file is read.
    outExtension: { '.js': '.mjs' },
    charset: 'utf8',
    plugins: [onceInParagraph],
    define: { 'process.env.NODE_ENV': '"production"', TARN_BUILD_VERSION: JSON.stringify(version) },
  });
  const contents = new Map(outputFiles.map(({ path, contents }) => [path, contents]));
  for (const [name, source] of Object.entries(texts)) {
    contents.set(join(folder, name), readFileSync(join(projectRoot, source)));
  }
  contents.set(join(folder, 'tarn-extension.json'), Buffer.from(writeManifest(version)));
  for (const [path, content] of contents) {
    mkdirSync(dirname(path), { recursive: true });
    replaceFile(path, content);
  }
  removeOtherFiles([...contents.keys()]);

  const files = [...filesBehind(metafile), ...Object.values(texts), 'scripts/build/hostApp.mjs'];
  recordFreshness(record, version, [...files, 'scripts/build/entryPoints.mjs'], startedAt);
}

/**
 * The library writes the properties of a paragraph before each of its pieces. They may stand there only
 * once, at the beginning, and strict programs refuse the file.
 *
 * @type {import('esbuild').Plugin}
 */
const onceInParagraph = {
  name: 'once-in-paragraph',
  setup(build) {
    build.onLoad({ filter: /[\\/]pptxgen\.es\.js$/ }, ({ path }) => {
      const text = readFileSync(path, 'utf8');
      const contents = text.replace(
        /strSlideXml \+= paragraphPropXml\.replace\(/,
        'if (idx === 0) $&',
      );
      if (contents !== text) return { contents };
      return {
        errors: [{ text: 'pptxgenjs has changed: look whether it still repeats `a:pPr`.' }],
      };
    });
  },
};

/** @param {string} version */
function writeManifest(version) {
  const mcpServers = Object.fromEntries(
    Object.entries(servers).map(([name, file]) => [
      name,
      { command: 'node', args: [`\${extensionPath}/${file}`] },
    ]),
  );
  const manifest = {
    name: 'host-app',
    version,
    description: 'Browser, screen, builds and homework of the phone, and presentations',
    mcpServers,
  };
  return `${JSON.stringify(manifest, null, 2)}\n`;
}

/**
 * An old server or skill must not go along.
 *
 * @param {string[]} current
 */
function removeOtherFiles(current) {
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    const path = join(folder, name);
    if (!current.includes(path) && statSync(path).isFile()) rmSync(path);
  }
}
