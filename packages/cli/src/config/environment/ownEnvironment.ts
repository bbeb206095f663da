/**
 * Sessions of one process may belong to different folders, and each folder may bring variables of its
 * own. Everything reads `process.env`, so each session sees one of its own there, and hands that on to
 * the programs it starts.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import { getAppliedEnvironment } from './environmentFiles.ts';

const environments = new AsyncLocalStorage<NodeJS.ProcessEnv>();
let isSeparated = false;

/** Gives `run` what the process was started with, and nothing that files have added since. */
export function runInOwnEnvironment<Result>(run: () => Result): Result {
  separateEnvironments();
  const common = process.env;
  const own = layOver(common);
  for (const [key, value] of getAppliedEnvironment()) if (common[key] === value) delete own[key];
  return environments.run(own, run);
}

/** For work that comes back later, such as the next prompt of a session. */
export function runInEnvironment<Result>(
  environment: NodeJS.ProcessEnv,
  run: () => Result,
): Result {
  return environments.run(environment, run);
}

function separateEnvironments(): void {
  if (isSeparated) return;
  isSeparated = true;
  const common = process.env;
  Object.defineProperty(process, 'env', {
    configurable: true,
    enumerable: true,
    get: () => environments.getStore() ?? common,
  });
}

/** Changes stay in the layer. What it does not know is looked up below it. */
function layOver(common: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const own = new Map<string | symbol, string | undefined>();
  // Windows does not care how a name is written.
  const toName = (key: string | symbol) =>
    process.platform === 'win32' && typeof key === 'string' ? key.toUpperCase() : key;
  const read = (key: string | symbol): string | undefined =>
    own.has(toName(key)) ? own.get(toName(key)) : Reflect.get(common, key);
  return new Proxy<NodeJS.ProcessEnv>(common, {
    get: (_common, key) => read(key),
    has: (_common, key) => read(key) !== undefined,
    set(_common, key, value) {
      own.set(toName(key), String(value));
      return true;
    },
    deleteProperty(_common, key) {
      own.set(toName(key), undefined);
      return true;
    },
    ownKeys() {
      const others = Object.keys(common).filter(key => !own.has(toName(key)));
      return [...others, ...own.keys()].filter(key => read(key) !== undefined);
    },
    getOwnPropertyDescriptor(_common, key) {
      const value = read(key);
      if (value === undefined) return undefined;
      return { value, configurable: true, enumerable: true, writable: true };
    },
  });
}
