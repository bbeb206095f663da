import { resolve } from 'node:path';
import { isLoaderEnvKey } from '@tarn-code/core/runtime/envKeys';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';

export interface LoaderEnvScrub {
  removedKeys: string[];
  /** Works once; the last holder puts the variables back. */
  release(): void;
}

/** Removes the variables that would make programs of a session load foreign code. */
export function scrubInheritedLoaderEnv(
  env: NodeJS.ProcessEnv,
  removedValues?: Map<string, string>,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const keys = Object.keys(env).filter(
    key => isLoaderEnvKey(key) && !isTermuxPreload(env, key, platform),
  );
  for (const key of keys) {
    const value = env[key];
    if (value !== undefined) removedValues?.set(key, value);
    delete env[key];
  }
  return keys;
}

/** Without its own preload, Termux can't start scripts that begin with `#!/usr/bin/env`. */
function isTermuxPreload(env: NodeJS.ProcessEnv, key: string, platform: NodeJS.Platform): boolean {
  const prefix = env['PREFIX'];
  const file = env[key];
  if (platform !== 'android' || key !== 'LD_PRELOAD' || !prefix || !file) return false;
  return isSubpath(resolve(prefix, 'lib'), resolve(file));
}

export function scrubAndReportInheritedLoaderEnv(
  env: NodeJS.ProcessEnv,
  commandLabel: string,
  processLabel: string,
  removedValues?: Map<string, string>,
): string[] {
  const keys = scrubInheritedLoaderEnv(env, removedValues);
  if (keys.length > 0) {
    writeStderrLineSafe(
      `${commandLabel}: scrubbed inherited loader env vars from the ${processLabel} process; session subprocesses will not inherit them: ${keys.join(', ')}`,
    );
  }
  return keys;
}

let holders = 0;
const sharedRemovedValues = new Map<string, string>();

/** Several users of one process share the scrub: nothing comes back while one still holds it. */
export function acquireInheritedLoaderEnvScrub(
  env: NodeJS.ProcessEnv,
  commandLabel: string,
  processLabel: string,
): LoaderEnvScrub {
  holders += 1;
  const removedKeys = scrubAndReportInheritedLoaderEnv(
    env,
    commandLabel,
    processLabel,
    sharedRemovedValues,
  );
  let isHeld = true;
  return {
    removedKeys,
    release: () => {
      if (!isHeld) return;
      isHeld = false;
      holders -= 1;
      if (holders > 0) return;
      for (const [key, value] of sharedRemovedValues) {
        if (env[key] === undefined) env[key] = value;
      }
      sharedRemovedValues.clear();
    },
  };
}
