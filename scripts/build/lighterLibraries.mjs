/**
 * Leaves out of the bundle what some libraries load at each start and never use here.
 *
 * The parser of the command line measures its help with three copies of a library that knows every
 * emoji; loading them takes half as long as starting Node.js, and our help holds plain letters. It also
 * looks for our version in the `package.json` of the user's folder. The HTTP client brings mocks,
 * caches, sockets and a second protocol, and one of them loads a second client. The provider's client
 * has classes for all that the provider offers; we only post requests.
 *
 * @type {import('esbuild').Plugin}
 */
export const lighterLibraries = {
  name: 'lighter-libraries',
  setup(build) {
    build.onResolve(
      { filter: /^(?:string-width|strip-ansi|wrap-ansi|escalade\/sync)$/ },
      ({ path, importer }) =>
        /node_modules[\\/](?:yargs|cliui)[\\/]/.test(importer) ? standIn(path) : undefined,
    );
    for (const { importer: user, path: filter } of UNUSED_PARTS) {
      build.onResolve({ filter }, ({ path, importer }) =>
        user.test(importer) ? standIn(path) : undefined,
      );
    }
    build.onResolve(
      { filter: /^node:(?:http|perf_hooks|worker_threads)$/ },
      ({ path, importer }) =>
        /node_modules[\\/]undici[\\/]/.test(importer) ? standIn(path) : undefined,
    );
    build.onLoad({ filter: /./, namespace }, ({ pluginData }) => {
      const values = NODE_VALUES[pluginData];
      if (values) return { contents: `module.exports = ${values}` };
      const helper = HELPERS[pluginData];
      if (helper) return { contents: `export default ${helper}` };
      return { contents: `module.exports = (${createRefusals})(${JSON.stringify(pluginData)})` };
    });
  },
};

const namespace = 'stand-in';

/** Which file of a library asks for which parts. */
const UNUSED_PARTS = [
  {
    importer: /node_modules[\\/]undici[\\/]index\.js$/,
    path: /^\.\/lib\/(?:mock|interceptor|cache|web\/(?:cookies|websocket|eventsource))\b/,
  },
  {
    importer: /node_modules[\\/]undici[\\/]/,
    path: /\/(?:client-h2|h2c-client|socks5-proxy-agent)(?:\.js)?$/,
  },
  { importer: /node_modules[\\/]openai[\\/]client\.mjs$/, path: /^\.\/resources\// },
];

/**
 * The HTTP client asks the modules of Node.js for these values, and for names that only matter to those
 * who pass it the requests of a server, or other threads its responses.
 *
 * @type {Record<string, string>}
 */
const NODE_VALUES = {
  'node:http': '{ maxHeaderSize: 16 * 1024, IncomingMessage: class {}, STATUS_CODES: {} }',
  'node:perf_hooks': '{ performance }',
  'node:worker_threads': '{}',
};

function standIn(/** @type {string} */ path) {
  // What lies in this folder is no source whose changes are watched. An ending would tell its format.
  const name = path.replace(/\.\w+$/, '');
  return { path: `node_modules/${name}`, namespace, pluginData: name };
}

/** Whoever needs such a part after all should learn where it went. Objects of its classes are harmless. */
function createRefusals(/** @type {string} */ path) {
  function leftOut() {
    if (new.target) return refusals;
    throw new Error(`A part of ${path} is left out by scripts/build/lighterLibraries.mjs.`);
  }
  /** @type {object} */
  const refusals = new Proxy(leftOut, {
    get: () => leftOut,
    // An import of all names makes an object that inherits from what the module does.
    getPrototypeOf: () => refusals,
  });
  return refusals;
}

/** @type {Record<string, unknown>} */
const HELPERS = {
  'string-width': (/** @type {string} */ text) => text.length,
  'strip-ansi': (/** @type {string} */ text) => text,
  'wrap-ansi': wrapPlainText,
  'escalade/sync': () => undefined,
};

/**
 * Breaks lines between words, and words that are longer than a line.
 *
 * @param {string} text
 * @param {number} width
 */
function wrapPlainText(text, width) {
  const lines = [];
  for (const line of text.split('\n')) {
    let current = '';
    for (const word of line.split(' ')) {
      const longer = current === '' ? word : `${current} ${word}`;
      if (longer.length <= width || current === '') {
        current = longer;
      } else {
        lines.push(current);
        current = word;
      }
      for (; current.length > width; current = current.slice(width)) {
        lines.push(current.slice(0, width));
      }
    }
    lines.push(current);
  }
  return lines.join('\n');
}
