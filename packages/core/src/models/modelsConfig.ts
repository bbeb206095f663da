import { AUTH_TYPES, AuthType } from './authType.ts';
import type {
  CliGeneration,
  FieldSource,
  FieldSources,
  GenerationConfig,
  ModelGenerationConfig,
} from './generationConfig.ts';
import {
  copyField,
  DERIVED_FROM_MODEL,
  MODEL_GENERATION_CONFIG_FIELDS,
  settingsSource,
} from './generationFields.ts';
import { defaultModalities } from './modelModalities.ts';
import {
  type AvailableModel,
  type ModelProviders,
  ModelRegistry,
  type ProviderProtocol,
  type RegistryBaseUrl,
  type ResolvedModelConfig,
} from './modelRegistry.ts';
import type { ModelSettings } from './modelSettings.ts';
import { buildRuntimeSnapshotId } from './runtimeSnapshotId.ts';
import { knownInputTokenLimit } from './tokenLimits.ts';

export interface ModelsConfigOptions {
  modelProvidersConfig?: ModelProviders;
  providerProtocolConfig?: ProviderProtocol;
  onModelChange?: (change: ModelChange) => void;
  generationConfig?: GenerationConfig;
  generationConfigSources?: FieldSources;
  initialAuthType?: AuthType;
  initialRegistryBaseUrl?: RegistryBaseUrl;
  /** The user has named model or provider for this run, which counts more than what was recorded. */
  isNamedForThisRun?: boolean;
  /** The merged settings of the moment, so that a key entered during the session counts at once. */
  getModelSettings?: () => ModelSettings;
}

export interface ModelChange {
  authType: AuthType;
  modelId: string;
}

/** A model in use that the catalogue doesn't list. */
export interface RuntimeModelSnapshot {
  id: string;
  authType: AuthType;
  modelId: string;
  generationConfig: GenerationConfig;
  generationConfigSources: FieldSources;
  /** Larger is newer. */
  createdAt: number;
}

/** Everything a model switch changes. A snapshot serves one restore: its records become the live ones. */
export interface ModelsConfigStateSnapshot {
  currentAuthType: AuthType | undefined;
  generationConfig: GenerationConfig;
  generationConfigSources: FieldSources;
  /** The model's entry names its own key variable, so nothing else may stand in for it. */
  strictModelProviderSelection: boolean;
  /** Signing in for this model must not ask the user. */
  requireCachedTarnCredentialsOnce: boolean;
  /** The key came from neither environment nor settings: it can't be looked up again. */
  hasManualCredentials: boolean;
  activeRuntimeModelSnapshotId: string | undefined;
  /** Which catalogue entry the model is: absent for none, null for one without its own endpoint. */
  currentRegistryBaseUrl: RegistryBaseUrl;
}

/** The session's choice of a model, on top of the catalogue. */
export class ModelsConfig implements ModelsConfigStateSnapshot {
  readonly modelRegistry: ModelRegistry;
  readonly onModelChange: ((change: ModelChange) => void) | undefined;
  readonly authTypeWasExplicitlyProvided: boolean;
  readonly isNamedForThisRun: boolean;
  readonly getModelSettings: () => ModelSettings;

  currentAuthType: AuthType | undefined;
  generationConfig: GenerationConfig = {};
  generationConfigSources: FieldSources = {};
  strictModelProviderSelection = false;
  requireCachedTarnCredentialsOnce = false;
  hasManualCredentials = false;
  activeRuntimeModelSnapshotId: string | undefined;
  currentRegistryBaseUrl: RegistryBaseUrl;
  private runtimeModelSnapshots = new Map<string, RuntimeModelSnapshot>();

  constructor(options: ModelsConfigOptions = {}) {
    this.modelRegistry = new ModelRegistry(
      options.modelProvidersConfig,
      options.providerProtocolConfig,
    );
    this.onModelChange = options.onModelChange;
    this.getModelSettings = options.getModelSettings ?? (() => ({}));
    this.authTypeWasExplicitlyProvided = options.initialAuthType !== undefined;
    this.isNamedForThisRun = options.isNamedForThisRun ?? false;
    this.startWith({
      authType: options.initialAuthType,
      generationConfig: options.generationConfig ?? {},
      sources: options.generationConfigSources ?? {},
      registryBaseUrl: options.initialRegistryBaseUrl,
    });
  }

  /** The choice that a session begins with, and again while it has not reached a model yet. */
  startWith(start: Omit<CliGeneration, 'warnings'>): void {
    this.currentAuthType = start.authType;
    this.generationConfig = { ...start.generationConfig };
    this.generationConfigSources = start.sources;
    this.hasManualCredentials = isManualKey(this);
    this.strictModelProviderSelection = false;
    this.currentRegistryBaseUrl = undefined;
    this.activeRuntimeModelSnapshotId = undefined;

    const { model } = this.generationConfig;
    if (!this.currentAuthType || !model) return;
    const entry = this.getResolvedModel(this.currentAuthType, model, start.registryBaseUrl);
    if (entry) {
      this.currentRegistryBaseUrl = entry.registryBaseUrl ?? null;
      this.strictModelProviderSelection = Boolean(entry.envKey);
    } else {
      this.recordRuntimeModel();
    }
  }

  /** A deep copy of plain data. */
  static deepClone<T>(value: T): T;
  static deepClone(value: unknown): unknown {
    if (value === null || typeof value !== 'object') return value;
    if (Array.isArray(value)) return value.map(item => ModelsConfig.deepClone(item));
    return Object.fromEntries(
      Object.entries(value).map(([key, item]) => [key, ModelsConfig.deepClone(item)]),
    );
  }

  createStateSnapshotForRollback(): ModelsConfigStateSnapshot {
    return {
      ...this.readState(),
      generationConfig: ModelsConfig.deepClone(this.generationConfig),
      generationConfigSources: ModelsConfig.deepClone(this.generationConfigSources),
    };
  }

  rollbackToStateSnapshot(snapshot: ModelsConfigStateSnapshot): void {
    Object.assign(this, snapshot);
  }

  /**
   * What a change would lead to. The session keeps its state, and its live records, until the caller
   * restores the result: a question asked meanwhile must not see half a switch.
   */
  draft(change: (models: ModelsConfig) => void): ModelsConfigStateSnapshot {
    const current = this.readState();
    this.rollbackToStateSnapshot(this.createStateSnapshotForRollback());
    try {
      change(this);
      return this.readState();
    } finally {
      this.rollbackToStateSnapshot(current);
    }
  }

  getModel(): string | undefined {
    return this.generationConfig.model;
  }

  /** The live record: fields of it may be changed in place. */
  getGenerationConfig(): GenerationConfig {
    return this.generationConfig;
  }

  getGenerationConfigSources(): FieldSources {
    return this.generationConfigSources;
  }

  getCurrentAuthType(): AuthType | undefined {
    return this.currentAuthType;
  }

  getCurrentRegistryBaseUrl(): RegistryBaseUrl {
    return this.currentRegistryBaseUrl;
  }

  getResolvedModel(
    authType: AuthType,
    modelId: string,
    baseUrl?: RegistryBaseUrl,
  ): ResolvedModelConfig | undefined {
    return this.modelRegistry.getModel(authType, modelId, baseUrl);
  }

  /** The catalogue entry of the model in use, if it has one. */
  getCurrentEntry(): ResolvedModelConfig | undefined {
    const { model } = this.generationConfig;
    if (!this.currentAuthType || !model || this.currentRegistryBaseUrl === undefined) {
      return undefined;
    }
    return this.getResolvedModel(this.currentAuthType, model, this.currentRegistryBaseUrl);
  }

  /** The sign-in models come first, and a runtime model before the others of its auth type. */
  getAllConfiguredModels(authTypes?: readonly AuthType[]): AvailableModel[] {
    const wanted = new Set(authTypes?.length ? authTypes : AUTH_TYPES);
    const ordered = wanted.delete(AuthType.TARN_OAUTH)
      ? [AuthType.TARN_OAUTH, ...wanted]
      : [...wanted];
    const runtimeModel = this.getRuntimeModelOption();
    return ordered.flatMap(authType => [
      ...(runtimeModel?.authType === authType ? [runtimeModel] : []),
      ...this.modelRegistry.getModelsForAuthType(authType),
    ]);
  }

  getModelDisplayName(modelId: string): string {
    const authType = this.currentAuthType;
    if (!authType) return modelId;
    const current =
      this.currentRegistryBaseUrl === undefined
        ? undefined
        : this.getResolvedModel(authType, modelId, this.currentRegistryBaseUrl);
    return (current ?? this.getResolvedModel(authType, modelId))?.name ?? modelId;
  }

  /**
   * Lets the settings that depend on the model follow a model outside the catalogue: a text-only
   * one must not inherit the image support or the window of the one before it.
   */
  applyRawModelDerivedDefaults(modelId: string): void {
    if (this.mayFollowModel('modalities')) {
      this.generationConfig.modalities = defaultModalities(modelId);
      this.generationConfigSources['modalities'] = DERIVED_FROM_MODEL;
    }
    if (this.mayFollowModel('contextWindowSize')) {
      this.generationConfig.contextWindowSize = knownInputTokenLimit(modelId);
      this.generationConfigSources['contextWindowSize'] = DERIVED_FROM_MODEL;
    }
  }

  /** Fills the fields that are missing; one that is there is never overwritten. */
  mergeSettingsGenerationConfig(settings: ModelGenerationConfig | undefined): void {
    if (!settings) return;
    for (const field of MODEL_GENERATION_CONFIG_FIELDS) {
      if (Object.hasOwn(this.generationConfig, field) || !Object.hasOwn(settings, field)) continue;
      copyField(field, settings, this.generationConfig);
      this.generationConfigSources[field] = settingsSource(field);
    }
  }

  /** Points the state at what a provider set-up has installed; signing in follows. */
  syncAfterAuthRefresh(authType: AuthType, modelId: string, baseUrl?: RegistryBaseUrl): void {
    const entry =
      this.getResolvedModel(authType, modelId, baseUrl) ?? this.getResolvedModel(authType, modelId);
    this.currentAuthType = authType;
    this.generationConfig.model = modelId;
    this.generationConfigSources['model'] = { kind: 'settings', detail: 'model.name' };
    this.currentRegistryBaseUrl = entry && (entry.registryBaseUrl ?? null);
    this.activeRuntimeModelSnapshotId = undefined;
  }

  getActiveRuntimeModelSnapshot(): RuntimeModelSnapshot | undefined {
    return this.getRuntimeModelSnapshot(this.activeRuntimeModelSnapshotId);
  }

  getRuntimeModelSnapshot(id: string | undefined): RuntimeModelSnapshot | undefined {
    return id === undefined ? undefined : this.runtimeModelSnapshots.get(id);
  }

  getRuntimeModelOption(): AvailableModel | undefined {
    const snapshot = this.getActiveRuntimeModelSnapshot();
    if (!snapshot) return undefined;
    const { baseUrl } = snapshot.generationConfig;
    return {
      id: snapshot.modelId,
      label: snapshot.modelId,
      authType: snapshot.authType,
      ...(baseUrl && { baseUrl }),
      isVision: false,
      contextWindowSize: snapshot.generationConfig.contextWindowSize,
      isRuntimeModel: true,
      runtimeSnapshotId: snapshot.id,
    };
  }

  /** Remembers the model in use, which the catalogue doesn't list, and makes it the active one. */
  recordRuntimeModel(): void {
    const { currentAuthType: authType, generationConfig } = this;
    if (!authType || !generationConfig.model) return;
    const id = buildRuntimeSnapshotId(authType, generationConfig.model);
    const newest = Math.max(0, ...[...this.runtimeModelSnapshots.values()].map(s => s.createdAt));
    this.runtimeModelSnapshots.set(id, {
      id,
      authType,
      modelId: generationConfig.model,
      generationConfig: ModelsConfig.deepClone(generationConfig),
      generationConfigSources: ModelsConfig.deepClone(this.generationConfigSources),
      createdAt: Math.max(Date.now(), newest + 1),
    });
    this.activeRuntimeModelSnapshotId = id;
  }

  clearRuntimeModelSnapshotForAuthType(authType: AuthType): void {
    const kept = [...this.runtimeModelSnapshots].filter(([, it]) => it.authType !== authType);
    this.keepRuntimeModelSnapshots(new Map(kept));
  }

  /** Keeps the newest of each auth type, so that the user can go back to it. */
  cleanupOldRuntimeModelSnapshots(): void {
    const newest = new Map<AuthType, RuntimeModelSnapshot>();
    for (const snapshot of this.runtimeModelSnapshots.values()) {
      const best = newest.get(snapshot.authType);
      if (!best || snapshot.createdAt > best.createdAt) newest.set(snapshot.authType, snapshot);
    }
    this.keepRuntimeModelSnapshots(new Map([...newest.values()].map(it => [it.id, it])));
  }

  private readState(): ModelsConfigStateSnapshot {
    return {
      currentAuthType: this.currentAuthType,
      generationConfig: this.generationConfig,
      generationConfigSources: this.generationConfigSources,
      strictModelProviderSelection: this.strictModelProviderSelection,
      requireCachedTarnCredentialsOnce: this.requireCachedTarnCredentialsOnce,
      hasManualCredentials: this.hasManualCredentials,
      activeRuntimeModelSnapshotId: this.activeRuntimeModelSnapshotId,
      currentRegistryBaseUrl: this.currentRegistryBaseUrl,
    };
  }

  private keepRuntimeModelSnapshots(kept: Map<string, RuntimeModelSnapshot>): void {
    this.runtimeModelSnapshots = kept;
    if (!this.getActiveRuntimeModelSnapshot()) this.activeRuntimeModelSnapshotId = undefined;
  }

  /** Only a value that came from a model, or none at all, gives way to another model's. */
  private mayFollowModel(field: keyof ModelGenerationConfig): boolean {
    const source = this.generationConfigSources[field];
    return (
      this.generationConfig[field] === undefined ||
      source?.kind === 'computed' ||
      source?.kind === 'modelProviders'
    );
  }
}

/** Whether the key was given by a host or an argument. */
export function isManualKey(state: {
  generationConfig: GenerationConfig;
  generationConfigSources: FieldSources;
}): boolean {
  const source: FieldSource | undefined = state.generationConfigSources['apiKey'];
  return Boolean(
    state.generationConfig.apiKey && source?.kind !== 'env' && source?.kind !== 'settings',
  );
}
