/**
 * What is changed in libraries while they are bundled: parts that load at each start and never serve
 * here, and work that each frame repeats. A row stays as long as it saves three percent of the start or
 * the session that it concerns, or the program can't do without it. The build fails when a row no longer fits its library.
 *
 * @typedef {object} Trim
 * @property {string} library
 * @property {string} what is left out
 * @property {string} why
 * @property {string} heldBy the scenarios that fail when too much is missing
 * @property {RegExp} files of the library that the row concerns
 * @property {RegExp} [imports] of these files that get a stand-in
 * @property {Record<string, string>} [standIns] their code; without one, a call says what is missing
 * @property {[old: string | RegExp, replacement: string][]} [changes] of the text of these files
 * @property {Function[]} [helpers] that the new text calls
 */

/**
 * What the frames of the interface are made of in most of its languages: letters, lines of boxes and
 * signs. Each takes one cell and joins no other, but for U+200B, which takes none.
 */
export const FRAME_LETTERS =
  ' -~\\u00A0-\\u00AC\\u00AE-\\u024F\\u0400-\\u0482\\u200B\\u2010-\\u2027\\u2030-\\u203B' +
  '\\u2139\\u2190-\\u21FF\\u2234\\u22B7\\u22EE\\u23F5\\u23F8\\u2500-\\u25FC\\u2610\\u2611\\u26A0\\u270E' +
  '\\u2713-\\u2717\\u2726\\u276F\\u2800-\\u28FF';

/** @satisfies {Partial<Trim>} */
const lateSegmenter = {
  what: 'the segmenter of scripts and emoji, until a text has some',
  why: 'most frames hold letters and lines only; a twentieth of the way to the first one',
  changes: [
    [
      /new Intl\.Segmenter(?:\([^)]*\))?/g,
      `createSegmenter(/^[\\u001B${FRAME_LETTERS}]*$/, () => $&)`,
    ],
  ],
  helpers: [createSegmenter],
  heldBy: 'e2e/web.test.ts',
};

/** @satisfies {Partial<Trim>} */
const latePatterns = {
  what: 'the patterns of all emoji and of letters without a width, until a text may have some',
  why: 'compiling them takes a tenth of the way to the first frame',
  changes: [[/^(const|var) (\w+) = (\/.*\\p\{.*\/[uv]);$/gm, '$1 $2 = createPattern(() => $3);']],
  helpers: [createPattern],
  heldBy: 'e2e/web.test.ts',
};

/** @satisfies {Partial<Trim>} */
const plainWidths = {
  what: 'widths of emoji and colours',
  why: 'our help holds plain letters; a third of `tarn --help`',
  imports: /^(?:string-width|strip-ansi|wrap-ansi)$/,
  standIns: {
    'string-width': 'text => text.length',
    'strip-ansi': 'text => text',
    'wrap-ansi': String(wrapPlainText),
  },
  heldBy: 'e2e/program.test.ts',
};

/** @type {Trim[]} */
export const trims = [
  {
    library: 'yoga-layout',
    what: 'the unpacking of the layout engine in the background',
    why: 'scripts that load each other can not wait for it',
    heldBy: 'e2e/interface.test.ts',
    files: /wasm.*\.js$/,
    changes: [
      [
        'if(h.instantiateWasm)',
        `h.instantiateWasm=(${instantiateAtOnce})(H);if(h.instantiateWasm)`,
      ],
    ],
  },
  {
    library: 'yoga-layout',
    what: 'the waiting for that',
    why: 'the same',
    heldBy: 'e2e/interface.test.ts',
    files: /src\/index\.js$/,
    changes: [['await loadYoga()', '(engine => (loadYoga(engine), engine))({})']],
  },
  {
    library: '@opentui/react',
    what: 'the tools of its makers',
    why: 'it would wait for them while it loads',
    heldBy: 'e2e/native-interface.test.ts',
    files: /^chunk-\w+\.js$/,
    changes: [['process.env["DEV"] === "true"', 'false']],
  },
  {
    library: '@opentui/core',
    what: 'the waiting for its native library',
    why: 'scripts that load each other can not wait for it',
    heldBy: 'e2e/native-interface.test.ts',
    files: /^chunk-node-\w+\.js$/,
    changes: [
      ['= await loadBackend2()', '= createNodeBackend2(process.getBuiltinModule("node:ffi"))'],
      [
        '= await resolveNativeLibraryPath()',
        '= resolveAssetRootPath(getNativeAssetDescriptor(getCurrentNodeAssetTarget()).key)',
      ],
    ],
  },
  {
    library: '@opentui/core',
    what: 'the search for functions of that library that are never called',
    why: 'of hundreds a session calls some dozens; a tenth of the way to the first frame',
    heldBy: 'e2e/native-interface.test.ts',
    files: /^chunk-node-\w+\.js$/,
    changes: [
      [
        'const { lib, functions } = nodeFfi.dlopen(toNodeLibraryPath(path), normalizeNodeDefinitions(symbols));',
        'const lib = new nodeFfi.DynamicLibrary(toNodeLibraryPath(path));',
      ],
      [
        'symbols: wrapNodeSymbols(functions, symbols)',
        `symbols: linkOnUse(symbols, (name, definition) =>
          wrapNodeSymbol(lib.getFunction(name, normalizeNodeDefinition(definition)), definition))`,
      ],
    ],
    helpers: [linkOnUse],
  },
  {
    library: '@opentui/core',
    files: /^(?:chunk-node-\w+|index\.node)\.js$/,
    ...lateSegmenter,
    heldBy: 'e2e/native-interface.test.ts',
  },
  {
    library: '@opentui/core',
    files: /^chunk-node-\w+\.js$/,
    ...latePatterns,
    heldBy: 'e2e/native-interface.test.ts',
  },
  {
    library: 'ink',
    what: 'the tools of its makers',
    why: 'it would wait for them while it loads, too',
    heldBy: 'e2e/interface.test.ts',
    files: /reconciler\.js$/,
    changes: [['isDev()', 'false']],
  },
  { library: 'string-width', files: /^index\.js$/, ...lateSegmenter },
  { library: 'slice-ansi', files: /\.js$/, ...lateSegmenter },
  { library: '@alcalzone/ansi-tokenize', files: /\.js$/, ...lateSegmenter },
  { library: 'string-width', files: /^index\.js$/, ...latePatterns },
  {
    library: 'string-width',
    what: 'the slow measuring of lines of boxes',
    why: 'each frame has them; a thirteenth of the way to the first one',
    heldBy: 'e2e/every-dialog.test.ts',
    files: /^index\.js$/,
    changes: [
      [
        // How it recognises a text that is as wide as it is long.
        /^\tif \(\/\^\[\\u0020-\\u007E\]\*\$\/\.test\(string\)\) \{\n.*\n\t\}$/gm,
        `$&\n\tif (/^[${FRAME_LETTERS}]*$/.test(string)) return countCells(string);`,
      ],
    ],
    helpers: [countCells],
  },
  {
    library: '@alcalzone/ansi-tokenize',
    what: 'the way from one style to the same one',
    why: 'it was worked out for each cell of each frame: a tenth of all that the interface does',
    heldBy: 'e2e/interface.test.ts',
    files: /styledChars\.js$/,
    changes: [
      ['styles: [...codes]', 'styles: codes'],
      [
        /else (?=\{\s*ret \+= ansiCodesToString\(diffAnsiCodes\(chars\[i - 1\]\.styles)/g,
        'else if (!areSameStyles(chars[i - 1].styles, char.styles)) ',
      ],
    ],
    helpers: [areSameStyles],
  },
  {
    library: 'ink',
    what: 'the reading of lines that the last frame had, too',
    why: 'most frames change one line',
    heldBy: 'e2e/interface.test.ts',
    files: /output\.js$/,
    changes: [
      ['class OutputCaches', 'let kept;\n$&'],
      [
        'caches = new OutputCaches()',
        'caches = hasRoom(kept) ? kept : (kept = new OutputCaches())',
      ],
    ],
    helpers: [hasRoom],
  },
  {
    library: 'ink',
    what: 'the writing of rows that the last frame had, too, and new cells for what is blank',
    why: 'while the model works, a single letter changes twelve times a second',
    heldBy: 'e2e/interface.test.ts',
    files: /output\.js$/,
    changes: [
      [
        'class OutputCaches',
        "const lastRows = [];\nconst blank = { type: 'char', value: ' ', fullWidth: false, styles: [] };\n$&",
      ],
      [/row\.push\(\{[^}]*\}\)/g, 'row.push(blank)'],
      [
        /\.map\((line => \{[^}]*\.trimEnd\(\);\s*\})\)/g,
        '.map((cells, index) => writeRow(lastRows, cells, index, $1))',
      ],
    ],
    helpers: [writeRow],
  },
  { library: 'yargs', files: /\.mjs$/, ...plainWidths },
  { library: 'cliui', files: /\.mjs$/, ...plainWidths },
  {
    library: 'yargs',
    what: 'the search for a `package.json` around the current folder, and a module of Node.js that describes its failure',
    why: 'it would read a foreign project at each start, and find another version than ours there',
    heldBy: 'e2e/program.test.ts',
    files: /\.mjs$/,
    imports: /^(?:assert|escalade\/sync)$/,
    standIns: {
      assert: `{ notStrictEqual: ${assertDifferent} }`,
      'escalade/sync': '() => undefined',
    },
  },
  {
    library: 'undici',
    what: 'mocks, caches and sockets',
    why: 'we only send requests, and open sockets by another library; a tenth of `tarn -p`',
    heldBy: 'e2e/web.test.ts',
    files: /^index\.js$/,
    imports: /^\.\/lib\/(?:mock|interceptor|cache|web\/(?:cookies|websocket|eventsource))\b/,
  },
  {
    library: 'undici',
    what: 'the second version of the protocol and a rare kind of proxy',
    why: 'no provider needs them; a fifteenth of `tarn -p`',
    heldBy: 'e2e/program.test.ts',
    files: /\.js$/,
    imports: /\/(?:client-h2|h2c-client|socks5-proxy-agent)(?:\.js)?$/,
  },
  {
    library: 'undici',
    what: 'the older HTTP client of Node.js and two more of its modules',
    why: 'it asks them for these few values; a seventh of `tarn -p`',
    heldBy: 'e2e/web.test.ts',
    files: /\.js$/,
    imports: /^node:(?:http|perf_hooks|worker_threads)$/,
    // The empty names only matter to those who pass it requests of a server, or responses of threads.
    standIns: {
      'node:http': '{ maxHeaderSize: 16 * 1024, IncomingMessage: class {}, STATUS_CODES: {} }',
      'node:perf_hooks': '{ performance }',
      'node:worker_threads': '{}',
    },
  },
  {
    library: 'openai',
    what: 'classes for all that the provider offers',
    why: 'we only post requests; a twentieth of `tarn -p`',
    heldBy: 'e2e/program.test.ts',
    files: /^client\.mjs$/,
    imports: /^\.\/resources\//,
  },
  {
    library: '@wecom/aibot-node-sdk',
    what: 'an HTTP client',
    why: 'only its download uses it, in place of which ours looks where an address leads',
    heldBy: 'e2e/wecom.test.ts',
    files: /^dist\/index\.\w+\.js$/,
    imports: /^axios$/,
    standIns: { axios: '{ create() {} }' },
  },
];

/**
 * @param {unknown} value
 * @param {unknown} other
 */
function assertDifferent(value, other) {
  if (value === other) throw new Error(`${value} has no use here.`);
}

/** @param {string} dataUrl */
function instantiateAtOnce(dataUrl) {
  return (/** @type {WebAssembly.Imports} */ imports, /** @type {Function} */ receive) => {
    const program = Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
    const instance = new WebAssembly.Instance(new WebAssembly.Module(program), imports);
    receive(instance);
    return instance.exports;
  };
}

/** The one of these letters that takes no cell keeps the blank before it from being cut off. */
function countCells(/** @type {string} */ text) {
  return text.replaceAll('\u200B', '').length;
}

/**
 * @param {{ code: string }[]} styles
 * @param {{ code: string }[]} others
 */
function areSameStyles(styles, others) {
  if (styles === others) return true;
  return (
    styles.length === others.length &&
    styles.every(({ code }, index) => code === others[index]?.code)
  );
}

/**
 * The lines of a long conversation would fill the memory, and few of them come again.
 *
 * @param {{ styledChars: Map<string, unknown>, widths: Map<string, number> } | undefined} caches
 */
function hasRoom(caches) {
  return caches !== undefined && caches.styledChars.size < 500 && caches.widths.size < 5000;
}

/**
 * @param {{ cells: unknown[], text: string }[]} lastRows
 * @param {unknown[]} cells
 * @param {number} index
 * @param {(cells: unknown[]) => string} write
 */
function writeRow(lastRows, cells, index, write) {
  const last = lastRows[index];
  // Text beyond the edge may leave holes, which `every` would pass over.
  const isSame =
    last?.cells.length === cells.length &&
    cells.findIndex((cell, x) => cell !== last.cells[x]) === -1;
  if (last && isSame) return last.text;
  const text = write(cells);
  // Entries that are printed for good may have any number of rows, and don't come again.
  if (index < 100) lastRows[index] = { cells, text };
  return text;
}

/**
 * Gives an object with a function of each name, which is made when it is first asked for.
 *
 * @param {Record<string, object>} definitions
 * @param {(name: string, definition: object) => Function} link
 */
function linkOnUse(definitions, link) {
  // V8 keeps such an object as a table. Of any other it would copy all names for each function that is made.
  const symbols = Object.create(null);
  for (const [name, definition] of Object.entries(definitions)) {
    const get = () => {
      const value = link(name, definition);
      Object.defineProperty(symbols, name, { value });
      return value;
    };
    Object.defineProperty(symbols, name, { get, enumerable: true, configurable: true });
  }
  return symbols;
}

/**
 * @param {RegExp} plain texts whose letters stand for themselves, beside what starts a colour
 * @param {() => Intl.Segmenter} create
 */
function createSegmenter(plain, create) {
  /** @type {Intl.Segmenter | undefined} */
  let segmenter;
  return {
    segment(/** @type {string} */ text) {
      if (plain.test(text)) {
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
