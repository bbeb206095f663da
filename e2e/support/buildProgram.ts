import { installNativeNode } from '@tarn-code/testkit/terminal/nativeNode';
import { buildWhenNeeded } from '../../scripts/build/build.mjs';
import { buildHostAppWhenNeeded } from '../../scripts/build/hostApp.mjs';
import { buildDriversWhenNeeded } from './driverPrograms.ts';

/** Runs before the first scenario, so that a single test file, too, drives the current program. */
export async function setup(): Promise<void> {
  await buildWhenNeeded();
  await buildDriversWhenNeeded();
  await buildHostAppWhenNeeded();
  installNativeNode();
}
