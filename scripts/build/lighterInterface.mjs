import { readFileSync } from 'node:fs';

/**
 * The first frame waits for everything the interface's toolkit does while it loads. The layout engine
 * unpacks itself in the background, which scripts that load each other can't wait for, and the toolkit
 * has developer tools for its own makers. What measures and cuts texts prepares for every script and
 * emoji, though most frames hold letters and lines only.
 *
 * @type {import('esbuild').Plugin}
 */
export const lighterInterface = {
  name: 'lighter-interface',
  setup(build) {
    for (const { filter, changes } of LOADING_AT_ONCE) {
      build.onLoad({ filter }, ({ path }) => {
        let contents = readFileSync(path, 'utf8');
        for (const [old, replacement] of changes) {
          if (!contents.includes(old)) throw new Error(`${path} has no ${old} any more.`);
          contents = contents.replaceAll(old, replacement);
        }
        return { contents };
      });
    }
    build.onLoad({ filter: TEXT_LIBRARIES }, ({ path }) => {
      const source = readFileSync(path, 'utf8');
      const contents = source
        .replaceAll(/new Intl\.Segmenter\([^)]*\)/g, 'createSegmenter(() => $&)')
        .replaceAll(/^const (\w+) = (\/.*\\p\{.*\/v);$/gm, 'const $1 = createPattern(() => $2);')
        .replace(
          QUICK_MEASURE,
          `$&\n\tif (${FRAME_LETTERS}.test(string)) return countCells(string);`,
        );
      const helpers = [createSegmenter, createPattern, countCells].map(String).join('\n');
      return contents === source ? undefined : { contents: `${contents}\n${helpers}` };
    });
  },
};

/** @type {{ filter: RegExp, changes: [string, string][] }[]} */
const LOADING_AT_ONCE = [
  {
    filter: /[\\/]yoga-layout[\\/].*wasm.*\.js$/,
    changes: [
      [
        'if(h.instantiateWasm)',
        `h.instantiateWasm=(${instantiateAtOnce})(H);if(h.instantiateWasm)`,
      ],
    ],
  },
  {
    filter: /[\\/]yoga-layout[\\/]dist[\\/]src[\\/]index\.js$/,
    changes: [['await loadYoga()', '(engine => (loadYoga(engine), engine))({})']],
  },
  { filter: /[\\/]ink[\\/]build[\\/](?:ink|reconciler)\.js$/, changes: [['isDev()', 'false']] },
];

/** @param {string} dataUrl */
function instantiateAtOnce(dataUrl) {
  return (/** @type {WebAssembly.Imports} */ imports, /** @type {Function} */ receive) => {
    const program = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
    const instance = new WebAssembly.Instance(new WebAssembly.Module(program), imports);
    receive(instance);
    return instance.exports;
  };
}

const TEXT_LIBRARIES =
  /[\\/]node_modules[\\/](?:string-width|slice-ansi|@alcalzone[\\/]ansi-tokenize)[\\/].*\.js$/;

/** How the first of them recognises a text that is as wide as it is long. */
const QUICK_MEASURE = /^\tif \(\/\^\[\\u0020-\\u007E\]\*\$\/\.test\(string\)\) \{\n.*\n\t\}$/m;

/** Also the lines of boxes and the few other signs that stand in each frame. */
const FRAME_LETTERS = /^[ -~\u00B7\u200B\u2026\u2500-\u257F\u276F]*$/;

/** The one of these letters that takes no cell keeps the blank before it from being cut off. */
function countCells(/** @type {string} */ text) {
  return text.replaceAll('\u200B', '').length;
}

/** @param {() => Intl.Segmenter} create */
function createSegmenter(create) {
  /** @type {Intl.Segmenter | undefined} */
  let segmenter;
  return {
    segment(/** @type {string} */ text) {
      // Beside the letters of each frame what starts a colour.
      if (/^[\u001B -~\u00B7\u200B\u2026\u2500-\u257F\u276F]*$/.test(text)) {
        const segments = Array.from(text, (segment, index) => ({ segment, index, input: text }));
        return Object.assign(segments, {
          containing: (/** @type {number} */ index) => segments[index],
        });
      }
      segmenter ??= create();
      return segmenter.segment(text);
    },
  };
}

/** @param {() => RegExp} create */
function createPattern(create) {
  /** @type {RegExp | undefined} */
  let pattern;
  const get = () => {
    pattern ??= create();
    return pattern;
  };
  return {
    test: (/** @type {string} */ text) => get().test(text),
    [Symbol.search]: (/** @type {string} */ text) => text.search(get()),
  };
}
