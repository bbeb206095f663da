/*
 * Creates the extension manager for a session and loads the extensions into it. Trouble while
 * loading is logged and becomes a warning in the session's own list instead of an error, so the
 * caller gets a manager either way. Names asked for in the overrides are then compared with what
 * was loaded.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import type { TelemetryConfig } from '../telemetry/telemetryConfig.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import type { ExtendedSession } from './contributions.ts';
import { ExtensionManager } from './extensionManager.ts';

export interface ExtensionHost extends ExtendedSession, TelemetryConfig {
  /** Texts for the user. */
  warnings: string[];
  overrideExtensions: readonly string[] | undefined;
  getTargetDir(): string;
}

/** Broken extensions must not keep a session from starting. */
export async function startExtensions(session: ExtensionHost): Promise<ExtensionManager> {
  const names = session.overrideExtensions;
  const manager = new ExtensionManager({
    getWorkspaceDir: () => session.getTargetDir(),
    session,
    enabledExtensionOverrides: names,
  });
  try {
    await manager.refreshCache();
  } catch (error) {
    log.error('The extensions could not be loaded:', error);
    session.warnings.push(`The extensions are not there: ${getErrorMessage(error)}`);
    // Leaves before the names are checked, as each would otherwise be reported as not found on top
    // of the real cause.
    return manager;
  }
  const known = manager.getLoadedExtensions().map(({ name }) => name.toLowerCase());
  for (const name of names ?? []) {
    // Case doesn't matter, and `none` is accepted without an extension of that name.
    const isKnown = name.toLowerCase() === 'none' || known.includes(name.toLowerCase());
    if (!isKnown) session.warnings.push(`Extension not found: ${name}`);
  }
  return manager;
}

const log = createDebugLogger('EXTENSIONS');
