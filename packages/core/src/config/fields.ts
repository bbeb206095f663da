import type { ContentGenerator } from '../engine/contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../engine/contentGenerator/contentGeneratorConfig.ts';
import type { BaseLlmClient } from '../engine/sideRequests/baseLlmClient.ts';
import type { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import { WorkspaceContext } from '../files/workspaceContext.ts';
import type { ConditionalRules } from '../memory/contextFiles/conditionalRules.ts';
import type { FieldSources } from '../models/generationConfig.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import { type ConfigParameters, DEFAULT_FACTORIES, type ServiceFactories } from './parameters.ts';
import { Storage } from './storage/storage.ts';
import { ConfigValues } from './values.ts';

/** Everything a session holds: its values, and what comes and goes while it lives. */
export class ConfigFields extends ConfigValues {
  factories: ServiceFactories;
  /** The folder whose settings and hooks the session has. It may have moved to another one since. */
  settingsDir: string;
  storage: Storage;
  workspaceContext: WorkspaceContext;

  // Life
  initialized = false;
  initializationPromise: Promise<void> | undefined = undefined;
  initializationSettled = false;
  initializationSucceeded = false;
  shutdownRequested = false;
  sessionEndReported = false;
  /** What else must be let go when the session ends: watchers, listeners, timers. */
  ownedResources: OwnedResource[] = [];
  /** Who waits for the services of the session. */
  startListeners: Array<() => void> = [];
  unregisterExitCleanup: (() => void) | undefined = undefined;
  provisionalWorkspaceActivation: Promise<void> | undefined = undefined;
  provisionalWorkspaceActivated = false;
  resourceShutdownPromise: Promise<void> | undefined = undefined;
  resourceShutdownAfterInitializationScheduled = false;

  // Texts of the running conversation
  liveAppendSystemPrompt: string | undefined = undefined;
  staticSystemPrefix: string | undefined = undefined;
  /** Rules for some files only; there once the context files are loaded. */
  conditionalRules: ConditionalRules | undefined = undefined;

  // Made, or made anew, when they are asked for
  contentGenerator: ContentGenerator | undefined = undefined;
  contentGeneratorConfig: ContentGeneratorConfig | undefined = undefined;
  contentGeneratorConfigSources: FieldSources | undefined = undefined;
  baseLlmClient: BaseLlmClient | undefined = undefined;
  fileDiscoveryService: FileDiscoveryService | undefined = undefined;
  fileHistoryService: FileHistoryService | undefined = undefined;

  constructor({ storage, factories, ...values }: ConfigParameters) {
    super();
    const given = Object.entries(values).filter(([, value]) => value !== undefined);
    Object.assign(this, Object.fromEntries(given));
    this.targetDir ||= process.cwd();
    this.settingsDir = this.targetDir;
    this.factories = { ...DEFAULT_FACTORIES, ...factories };
    this.storage = storage ?? new Storage(this.targetDir);
    this.workspaceContext = new WorkspaceContext(this.targetDir);
  }
}

export interface OwnedResource {
  name: string;
  release(): void | Promise<void>;
}
