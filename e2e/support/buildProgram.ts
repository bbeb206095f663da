// Runs before the first scenario, so that a single test file, too, drives the current program.
export { buildWhenNeeded as setup } from '../../scripts/build/build.mjs';
