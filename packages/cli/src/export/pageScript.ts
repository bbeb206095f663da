import { existsSync, readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** Made by the build, and from the sources read where the build has put it. */
export function readPageScript(name: 'exportPage' | 'insightPage'): string {
  const places = [`${name}.js`, `../../../../build/package/dist/${name}.js`];
  const path = places.map(place => fileURLToPath(new URL(place, import.meta.url))).find(existsSync);
  if (!path) throw new Error(`The script ${name}.js is missing. Install tarn anew.`);
  return readFileSync(path, 'utf8');
}
