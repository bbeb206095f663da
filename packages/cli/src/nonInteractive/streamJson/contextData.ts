import type { Config } from '@tarn-code/core/config/config';

/** What fills the model's window, as the user is shown it. */
export type CollectContextData = (
  config: Config,
  showDetails: boolean,
) => Promise<{ type: string; [member: string]: unknown }>;

/** The one who can work it out says so here, without being loaded before somebody asks. */
export function setContextDataLoader(load: () => Promise<CollectContextData>): void {
  loadContextData = load;
}

export async function collectContextData(config: Config, showDetails: boolean) {
  const collect = await loadContextData?.().catch(() => undefined);
  if (!collect) throw new Error('collectContextData is not available');
  return collect(config, showDetails);
}

let loadContextData: (() => Promise<CollectContextData>) | undefined;
