import { warn } from '../../utils/warnings.ts';
import type { AuthType } from '../authType.ts';
import type { ModelProviders } from '../modelRegistry.ts';
import { applyModelProvidersPatch } from './mergeModels.ts';
import type { ProviderInstallPlan } from './providerSetupTypes.ts';

type Scope = 'Workspace' | 'User';

export interface InstallWrite {
  scope: Scope;
  /** A dotted key. */
  key: string;
  value: unknown;
}

export interface InstallSettings {
  /** Takes models, sign-in and model choice. Keys always go to the user's own file. */
  readonly modelScope: Scope;
  getValue(scope: Scope, key: string): unknown;
  /** Gives a function that puts everything back as it was. */
  setValuesReversibly(writes: readonly InstallWrite[]): () => void;
}

/** The session that is to use the provider. */
export interface InstallHost {
  settings: InstallSettings;
  /** Gives a function that puts a running session back as it is now. */
  rememberSession?(): () => void;
  /** Lets the session read its catalogue from the settings again. */
  reloadModelProviders(): Promise<void>;
  /** Points the session at the installed model. */
  syncAuthState(authType: AuthType, modelId: string, baseUrl?: string): void;
  /** Fails when the provider can't be used. */
  refreshAuth(authType: AuthType): Promise<void>;
}

/**
 * Connects a provider: stores key, models and choice, and lets the session use them. When anything
 * fails, settings, environment and session are as before.
 */
export async function applyProviderInstallPlan(
  plan: ProviderInstallPlan,
  host: InstallHost,
): Promise<void> {
  const { authType, modelSelection, env } = plan;
  // In this order: the session is rebuilt from settings and environment, and its catalogue last.
  const undo: Array<() => void | Promise<void>> = [];
  try {
    undo.push(host.settings.setValuesReversibly(buildWrites(plan, host.settings)));
    undo.push(setEnvironment(env));
    undo.push(host.rememberSession?.() ?? (() => {}), () => host.reloadModelProviders());
    await host.reloadModelProviders();
    if (modelSelection) {
      host.syncAuthState(authType, modelSelection.modelId, modelSelection.baseUrl);
    }
    await host.refreshAuth(authType);
  } catch (error) {
    for (const step of undo) await takeBack(step);
    throw error;
  }
}

async function takeBack(step: () => void | Promise<void>): Promise<void> {
  try {
    await step();
  } catch (error) {
    warn('PROVIDER_SETUP', 'A step could not be taken back:', error);
  }
}

function buildWrites(plan: ProviderInstallPlan, settings: InstallSettings): InstallWrite[] {
  const { authType, env, modelProviders, modelSelection, providerState } = plan;
  const { modelScope: scope } = settings;
  const merged = modelProviders.reduce<ModelProviders | undefined>(
    applyModelProvidersPatch,
    readRecord(settings.getValue(scope, 'modelProviders')),
  );
  const choice: Array<[key: string, value: unknown]> = [
    ['modelProviders', merged],
    ['security.auth.selectedType', authType],
  ];
  if (modelSelection) {
    choice.push(['model.name', modelSelection.modelId]);
    // An endpoint chosen before, also one of another scope, must not stay beside the new model.
    choice.push(['model.baseUrl', modelSelection.baseUrl ?? '']);
  }
  if (providerState) {
    const { metadataKey, version, baseUrl } = providerState;
    choice.push([`providerMetadata.${metadataKey}`, { version, baseUrl }]);
  }
  return [
    ...Object.entries(env).map(([name, value]) => ({
      scope: 'User' as const,
      key: `env.${name}`,
      value,
    })),
    ...choice.map(([key, value]) => ({ scope, key, value })),
  ];
}

function readRecord(value: unknown): ModelProviders | undefined {
  return typeof value === 'object' && value !== null ? { ...value } : undefined;
}

/** A running session looks for its keys there. */
function setEnvironment(env: Readonly<Record<string, string>>): () => void {
  const before = Object.keys(env).map(name => [name, process.env[name]] as const);
  Object.assign(process.env, env);
  return () => {
    for (const [name, value] of before) {
      if (value === undefined) delete process.env[name];
      else process.env[name] = value;
    }
  };
}
