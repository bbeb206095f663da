// Tells whether the colours of a chart can be told apart, by everybody and on their background:
//   node validate_palette.mjs [--mode light|dark] "#1b6ca8, #e07b00, #2a9d5c"
// The exit status is 0 for a good palette, 1 for one with problems and 2 for a wrong call.

const MODES = {
  // On white, a light colour gets lost; a very dark one looks like text.
  light: { minLightness: 0.3, maxLightness: 0.8 },
  dark: { minLightness: 0.5, maxLightness: 0.93 },
};
/** Below it a colour reads as grey, which is the colour of axes and of what does not matter. */
const MIN_CHROMA = 0.05;
/** In Oklab. Two neighbours on a colour wheel of eight are about 0.13 apart. */
const MIN_DISTANCE = 0.1;
/** One in twelve men sees colours like this. */
const MIN_DISTANCE_FOR_COLOUR_BLIND = 0.06;

/** @typedef {[number, number, number]} Triple */

/** @param {string[]} args */
function readArguments(args) {
  /** @type {keyof typeof MODES} */
  let mode = 'light';
  let palette;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index] ?? '';
    const isSeparate = arg === '--mode';
    if (isSeparate || arg.startsWith('--mode=')) {
      const value = isSeparate ? args[++index] : arg.slice('--mode='.length);
      if (value !== 'light' && value !== 'dark') {
        fail('Error: --mode requires a value (light or dark)');
      }
      mode = value;
    } else palette ??= arg;
  }
  return { mode, palette };
}

/**
 * @param {string} message
 * @returns {never}
 */
function fail(message) {
  process.stderr.write(`${message}\n`);
  process.exit(2);
}

/**
 * Red, green and blue from 0 to 255, or nothing for what is no colour.
 *
 * @param {string} text
 * @returns {Triple | undefined}
 */
function parseColour(text) {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(text.trim())?.[1];
  if (!digits) return undefined;
  const pairs = digits.length === 3 ? [...digits].map(digit => digit + digit) : digits.match(/../g);
  const [red = 0, green = 0, blue = 0] = (pairs ?? []).map(pair => Number.parseInt(pair, 16));
  return [red, green, blue];
}

/** @param {Triple} colour @returns {Triple} */
function linearize(colour) {
  return mapTriple(colour, channel => {
    const value = channel / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
}

/** @param {Triple} linear @returns {Triple} lightness, a and b */
function toOklab(linear) {
  const cones = multiply(LINEAR_TO_CONES, linear);
  return multiply(CONES_TO_OKLAB, mapTriple(cones, Math.cbrt));
}

/** @type {[Triple, Triple, Triple]} */
const LINEAR_TO_CONES = [
  [0.4122214708, 0.5363325363, 0.0514459929],
  [0.2119034982, 0.6806995451, 0.1073969566],
  [0.0883024619, 0.2817188376, 0.6299787005],
];
/** @type {[Triple, Triple, Triple]} */
const CONES_TO_OKLAB = [
  [0.2104542553, 0.793617785, -0.0040720468],
  [1.9779984951, -2.428592205, 0.4505937099],
  [0.0259040371, 0.7827717662, -0.808675766],
];

/**
 * What is left of a colour without one kind of cones, after Machado, Oliveira and Fernandes (2009).
 *
 * @type {Record<string, [Triple, Triple, Triple]>}
 */
const COLOUR_BLINDNESS = {
  'without red cones': [
    [0.152286, 1.052583, -0.204868],
    [0.114503, 0.786281, 0.099216],
    [-0.003882, -0.048116, 1.051998],
  ],
  'without green cones': [
    [0.367322, 0.860646, -0.227968],
    [0.280085, 0.672501, 0.047413],
    [-0.01182, 0.04294, 0.968881],
  ],
};

/** @param {[Triple, Triple, Triple]} matrix @param {Triple} vector @returns {Triple} */
function multiply(matrix, vector) {
  return mapTriple(matrix, row => row[0] * vector[0] + row[1] * vector[1] + row[2] * vector[2]);
}

/**
 * @template Value
 * @param {[Value, Value, Value]} values
 * @param {(value: Value) => number} change
 * @returns {Triple}
 */
function mapTriple([first, second, third], change) {
  return [change(first), change(second), change(third)];
}

/** @param {Triple} one @param {Triple} other */
function measureDistance(one, other) {
  return Math.hypot(one[0] - other[0], one[1] - other[1], one[2] - other[2]);
}

/** @param {{ text: string, linear: Triple, lab: Triple }[]} colours @param {keyof typeof MODES} mode */
function findProblems(colours, mode) {
  const problems = [];
  const { minLightness, maxLightness } = MODES[mode];
  for (const { text, lab } of colours) {
    const [lightness, a, b] = lab;
    if (lightness > maxLightness) problems.push(`${text} is too light for a ${mode} background.`);
    if (lightness < minLightness) problems.push(`${text} is too dark for a ${mode} background.`);
    if (Math.hypot(a, b) < MIN_CHROMA) problems.push(`${text} reads as grey.`);
  }
  for (const [index, one] of colours.entries()) {
    for (const other of colours.slice(index + 1)) {
      const pair = `${one.text} and ${other.text}`;
      if (measureDistance(one.lab, other.lab) < MIN_DISTANCE) {
        problems.push(`${pair} look alike.`);
        continue;
      }
      const blind = Object.entries(COLOUR_BLINDNESS).find(([, matrix]) => {
        const [first, second] = [one, other].map(({ linear }) => toOklab(multiply(matrix, linear)));
        return first && second && measureDistance(first, second) < MIN_DISTANCE_FOR_COLOUR_BLIND;
      });
      if (blind) problems.push(`${pair} look alike to people ${blind[0]}.`);
    }
  }
  return problems;
}

const { mode, palette } = readArguments(process.argv.slice(2));
const texts = (palette ?? '').split(/[\s,;]+/).filter(Boolean);
if (texts.length === 0) {
  fail('Usage: node validate_palette.mjs [--mode light|dark] "#1b6ca8, #e07b00, #2a9d5c"');
}
const colours = texts.map(text => {
  const colour = parseColour(text);
  if (!colour) fail(`Error: "${text}" is not a colour such as #f80 or #ff8800`);
  const linear = linearize(colour);
  return { text, linear, lab: toOklab(linear) };
});
for (const { text, lab } of colours) {
  const chroma = Math.hypot(lab[1], lab[2]);
  console.log(`${text}  lightness ${lab[0].toFixed(2)}  chroma ${chroma.toFixed(2)}`);
}
const problems = findProblems(colours, mode);
for (const problem of problems) console.log(`- ${problem}`);
const verdict = problems.length === 0 ? 'works' : 'does not work';
console.log(`This palette ${verdict} on a ${mode} background.`);
process.exitCode = problems.length === 0 ? 0 : 1;
