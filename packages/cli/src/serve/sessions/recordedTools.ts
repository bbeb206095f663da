import { existsSync } from 'node:fs';
import type { SessionToolRegistry } from '@tarn-code/core/config/sessionServices';
import type { ChatRecord } from '@tarn-code/core/sessions/records/chatRecord';

/**
 * The tools of a session that runs in another process or no more. They never work: they name the
 * calls in its transcript as the session itself did.
 */
export class RecordedTools {
  private registry: SessionToolRegistry | undefined;

  /** Loads the tools that these records call, and no others. */
  async loadFor(records: readonly ChatRecord[]): Promise<void> {
    const parts = records.flatMap(({ message }) => message?.parts ?? []);
    const names = new Set(parts.flatMap(({ functionCall }) => functionCall?.name ?? []));
    const [first] = records;
    // No tool can be made for a folder that is gone. Its calls keep their plain names.
    if (!first || names.size === 0 || !existsSync(first.cwd)) return;
    this.registry ??= await createRegistry(first.cwd);
    const { registry } = this;
    // One that needs a running session stays without a title of its own.
    await Promise.allSettled([...names].map(name => registry.ensureTool(name)));
  }

  getToolRegistry(): SessionToolRegistry | undefined {
    return this.registry;
  }
}

/** Titles name files as seen from the session's folder. */
async function createRegistry(targetDir: string): Promise<SessionToolRegistry> {
  const [{ Config }, { ToolRegistry }, { BUILTIN_TOOLS }] = await Promise.all([
    import('@tarn-code/core/config/config'),
    import('@tarn-code/core/tools/base/toolRegistry'),
    import('@tarn-code/core/tools/builtinTools'),
  ]);
  const config = new Config({ targetDir });
  const registry: SessionToolRegistry = new ToolRegistry(config);
  for (const { name, load } of BUILTIN_TOOLS) registry.registerFactory(name, () => load(config));
  return registry;
}
