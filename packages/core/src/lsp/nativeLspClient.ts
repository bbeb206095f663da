import { existsSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { normalizeError } from '../utils/errors/errors.ts';
import {
  type LspReloadResult,
  type LspServerCounts,
  setLspInitializationError,
} from './lspStatus.ts';
import { LSP_CONFIG_FILE, type LspServerStatus } from './lspTypes.ts';
import type { LspServiceHost, NativeLspService } from './nativeLspService.ts';

export interface LspClientHost extends LspServiceHost {
  getLlmClient(): { setTools(): Promise<void> } | undefined;
}

export interface LspServerStatusEntry {
  name: string;
  status: LspServerStatus;
  command?: string;
  languages: readonly string[];
  error?: string;
}

/**
 * What the session holds of its language servers. Costs nothing where none is configured: only then
 * is the service behind it loaded.
 */
export class NativeLspClient {
  private readonly host: LspClientHost;
  private service: NativeLspService | undefined;
  private loading: Promise<NativeLspService> | undefined;
  /** What the model's list of tools says. */
  private isToolOffered = false;
  private hasStopped = false;

  constructor(host: LspClientHost) {
    this.host = host;
  }

  /** Whether the model can ask anything. */
  hasServers(): boolean {
    if (this.service?.isDiscovered()) return this.service.getServerHandles().size > 0;
    return this.isConfigured();
  }

  /**
   * For a session that has just begun. Does nothing without a configuration. A failure is recorded, and
   * the session goes on without language servers.
   */
  async start(): Promise<void> {
    this.isToolOffered = this.isConfigured();
    if (!this.isToolOffered) return;
    // The first prompt goes out before. Whoever asks a server earlier starts it.
    await delay(FIRST_PROMPT_MS, undefined, { ref: false });
    if (this.hasStopped) return;
    try {
      const service = await this.getService();
      await service.discoverAndPrepare();
      await this.updateTool();
      await service.start();
    } catch (error) {
      setLspInitializationError(this.host, normalizeError(error));
    }
  }

  async reinitialize(): Promise<LspReloadResult> {
    if (this.hasStopped || (!this.service && !this.isConfigured())) return {};
    const service = await this.getService();
    try {
      return await service.reinitialize();
    } finally {
      await this.updateTool();
    }
  }

  async stop(): Promise<void> {
    this.hasStopped = true;
    const service = await this.loading;
    await service?.stop();
  }

  getStatusSnapshot(): LspServerCounts {
    return this.service?.getStatusSnapshot() ?? NO_SERVERS;
  }

  getServerStatus(): LspServerStatusEntry[] {
    const handles = [...(this.service?.getServerHandles() ?? [])];
    return handles.map(([name, { status, config, error }]) => ({
      name,
      status,
      languages: config.languages,
      ...(config.command && { command: config.command }),
      ...(error && { error: error.message }),
    }));
  }

  /** Answers the questions. */
  getService(): Promise<NativeLspService> {
    this.loading ??= import('./nativeLspService.ts').then(({ NativeLspService }) => {
      this.service = new NativeLspService(this.host);
      return this.service;
    });
    return this.loading;
  }

  /** The tool comes with the first server and goes with the last. */
  private async updateTool(): Promise<void> {
    const hasServers = this.hasServers();
    if (hasServers === this.isToolOffered) return;
    this.isToolOffered = hasServers;
    await this.host.getLlmClient()?.setTools();
  }

  /** As far as can be told without reading anything. */
  private isConfigured(): boolean {
    if (!mayRunProjectCode(this.host.isTrustedFolder())) return false;
    return (
      existsSync(path.join(this.host.getProjectRoot(), LSP_CONFIG_FILE)) ||
      this.host.getActiveExtensions().some(({ config }) => config.lspServers !== undefined)
    );
  }
}

const FIRST_PROMPT_MS = 200;

const NO_SERVERS: LspServerCounts = {
  configuredServers: 0,
  readyServers: 0,
  failedServers: 0,
  inProgressServers: 0,
  notStartedServers: 0,
  servers: [],
};
