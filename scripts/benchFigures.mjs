// How long each kind of start takes on a quiet machine, as a multiple of an empty run of Node.js. A start that has
// become slower fails the bench; one that has become quicker is noted by `npm run bench -- --note`, and from then on
// has to stay so.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { projectRoot } from './build/freshness.mjs';

const path = join(projectRoot, 'scripts', 'benchFigures.json');

/** @typedef {Record<string, number>} Figures by the name of the start */

/** @returns {Figures} */
export function readFigures() {
  return JSON.parse(readFileSync(path, 'utf8'));
}

/** @param {Figures} figures */
export function writeFigures(figures) {
  writeFileSync(path, `${JSON.stringify(figures, null, 2)}\n`);
}

/** Between a quiet and a busy machine the ratios move by 7 %. */
const TOLERANCE = 1.1;

/**
 * @param {Figures} measured
 * @param {Figures} figures
 */
export function findSlowerStarts(measured, figures) {
  return Object.entries(measured).flatMap(([name, ratio]) => {
    const figure = figures[name];
    if (figure === undefined || ratio <= figure * TOLERANCE) return [];
    return `${name} takes ${ratio.toFixed(2)}, and took ${figure.toFixed(2)}.`;
  });
}

/**
 * A figure never rises.
 *
 * @param {Figures} measured
 * @param {Figures} figures
 * @returns {Figures}
 */
export function lowerFigures(measured, figures) {
  const lower = Object.entries(measured).map(([name, ratio]) => [
    name,
    Math.min(figures[name] ?? Number.POSITIVE_INFINITY, Math.round(ratio * 100) / 100),
  ]);
  return { ...figures, ...Object.fromEntries(lower) };
}
