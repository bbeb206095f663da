import { existsSync } from 'node:fs';
import * as nodeModules from 'node:module';
import { fileURLToPath } from 'node:url';
import * as React from 'react';
import * as jsxRuntime from 'react/jsx-runtime';

type ToolkitModule = typeof import('./toolkit.ts');

/** There as soon as `loadToolkit` is done, which is before anything is drawn. */
export let toolkit: ToolkitModule['toolkit'];

/** It draws the components of this program, so it has to work with the same React. */
export async function loadToolkit(): Promise<void> {
  Reflect.set(globalThis, SHARED_REACT, { react: React, 'react/jsx-runtime': jsxRuntime });
  // Compiling it takes as long as a start of Node.js. Newer ones keep what they have compiled.
  keepCompiled?.(fileURLToPath(new URL('./compiled', import.meta.url)));
  const built = new URL('./nativeToolkit.mjs', import.meta.url);
  const file = existsSync(fileURLToPath(built)) ? built : new URL('./toolkit.ts', import.meta.url);
  const module: ToolkitModule = await import(file.href);
  toolkit = module.toolkit;
}

const keepCompiled: ((folder: string) => unknown) | undefined = Reflect.get(
  nodeModules,
  'enableCompileCache',
);

/** `scripts/build/nativeToolkit.mjs` knows it, too. */
const SHARED_REACT = Symbol.for('tarn.react');
