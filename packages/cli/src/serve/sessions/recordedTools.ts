import { existsSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import type { SessionToolRegistry } from '@tarn-code/core/config/sessionServices';
import type { PermissionManager } from '@tarn-code/core/permissions/permissionManager';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';

/**
 * The tools of a session that runs in another process or no more. They never work: they name the
 * calls in its transcript as the session itself did.
 */
export class RecordedTools {
  private registry: SessionToolRegistry | undefined;
  private config: Config | undefined;

  /** Loads the tools that these records call, and no others. */
  async loadFor(records: readonly ChatRecord[]): Promise<void> {
    const parts = records.flatMap(({ message }) => message?.parts ?? []);
    const names = new Set(parts.flatMap(({ functionCall }) => functionCall?.name ?? []));
    const [first] = records;
    // No tool can be made for a folder that is gone. Its calls keep their plain names.
    if (!first || names.size === 0 || !existsSync(first.cwd)) return;
    this.config ??= await createConfig(first.cwd);
    this.registry ??= await createRegistry(this.config);
    const { registry } = this;
    // One that needs a running session stays without a title of its own.
    await Promise.allSettled([...names].map(name => registry.ensureTool(name)));
  }

  getToolRegistry(): SessionToolRegistry | undefined {
    return this.registry;
  }

  /** With the rules as they are now. */
  getPermissionManager(): PermissionManager | undefined {
    return this.config?.getPermissionManager();
  }

  getTargetDir(): string {
    return this.config?.getTargetDir() ?? '';
  }
}

/** Titles name files as seen from the session's folder. */
async function createConfig(targetDir: string): Promise<Config> {
  const [{ Config }, { PermissionManager }, { loadSettings }] = await Promise.all([
    import('@tarn-code/core/config/config'),
    import('@tarn-code/core/permissions/permissionManager'),
    import('../../config/settings/settingsLoader.ts'),
  ]);
  const { merged } = loadSettings(targetDir, { skipLoadEnvironment: true });
  const config = new Config({ targetDir, permissionsDeny: merged.permissions?.deny ?? [] });
  config.permissionManager = new PermissionManager(config);
  return config;
}

async function createRegistry(config: Config): Promise<SessionToolRegistry> {
  const [{ ToolRegistry }, { BUILTIN_TOOLS }] = await Promise.all([
    import('@tarn-code/core/tools/base/toolRegistry'),
    import('@tarn-code/core/tools/builtinTools'),
  ]);
  const registry: SessionToolRegistry = new ToolRegistry(config);
  for (const { name, load } of BUILTIN_TOOLS) registry.registerFactory(name, () => load(config));
  return registry;
}
