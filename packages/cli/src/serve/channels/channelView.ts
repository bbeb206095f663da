/*
 * Turns a channel's settings and the state of its worker into what clients may see. The plugin's
 * declared fields decide which settings are secret: those are reduced to whether and how they are
 * set, and the rest goes through a second masking. The runtime state is worked out separately from
 * the manager's snapshots and put into the view as it is.
 */
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { hideSensitiveValues } from './hiddenValues.ts';
import type { ServedChannel } from './servedChannels.ts';
import type { ManagerState } from './workers/workerManager.ts';

/** What clients see of a channel. No secret is among it. */
export interface ChannelView {
  name: string;
  /** Clients change what stands in the settings of the project. */
  scope: ServedChannel['scope'];
  config: Record<string, unknown>;
  secrets: Record<string, { present: boolean; source?: 'environment' | 'literal' }>;
  startsWithServe: boolean;
  runtime: ChannelRuntimeState;
}

export interface ChannelRuntimeState {
  state: 'connected' | 'starting' | 'partial' | 'stopped' | 'error';
  lastError?: string;
}

export interface DescribedChannel extends ServedChannel {
  name: string;
  plugin: ChannelPlugin | undefined;
  runtime: ChannelRuntimeState;
}

export function describeChannel(channel: DescribedChannel): ChannelView {
  const { name, scope, entry, plugin, startsWithServe, runtime } = channel;
  // An entry that is no object still gets a view, with an empty config.
  const settings = isRecord(entry) ? entry : {};
  const { type } = settings;
  const view: ChannelView = {
    name,
    scope,
    config: typeof type === 'string' ? { type } : {},
    secrets: {},
    startsWithServe,
    runtime,
  };
  // Nobody knows which settings of such a kind are secret.
  if (!plugin?.management) return view;
  const secretKeys = listSecretKeys(plugin);
  const open = Object.entries(settings).filter(([key]) => !secretKeys.includes(key));
  view.config = hideSensitiveValues(Object.fromEntries(open)) as Record<string, unknown>;
  // Each declared secret gets a line even if it isn't set, so clients can tell which ones are
  // missing.
  for (const key of secretKeys) view.secrets[key] = describeSecret(settings[key]);
  return view;
}

export function listSecretKeys({ management }: ChannelPlugin): string[] {
  return (management?.fields ?? []).filter(({ kind }) => kind === 'secret').map(({ key }) => key);
}

function describeSecret(value: unknown): ChannelView['secrets'][string] {
  if (value === undefined || value === null || value === '') return { present: false };
  // "$TOKEN" refers to a variable. "$$abc" and a lone "$" count as literal.
  const isReference = typeof value === 'string' && /^\$(?!\$)./.test(value);
  return { present: true, source: isReference ? 'environment' : 'literal' };
}

/** How a channel is, as the process that runs it tells. */
export function describeRuntime(
  name: string,
  workspaceCwd: string,
  manager: Pick<ManagerState, 'transition' | 'workers'>,
  isEnabled: boolean,
): ChannelRuntimeState {
  const fail = (lastError?: string): ChannelRuntimeState => ({
    state: 'error',
    ...(lastError && { lastError }),
  });
  // Being disabled comes first: a worker that still runs the channel doesn't change the answer.
  if (!isEnabled) return { state: 'stopped' };
  const workers = manager.workers.filter(
    worker => worker.workspaceCwd === workspaceCwd && worker.requestedChannels.includes(name),
  );
  const [worker] = workers;
  const isStarting = ['starting', 'reconciling'].includes(manager.transition);
  // During a transition a missing worker is expected. Two workers for one channel are an error
  // even then.
  if (!worker && isStarting) return { state: 'starting' };
  if (!worker || workers.length > 1) return fail('Channel runtime owner is unknown or ambiguous.');
  const adapter = worker.adapters.find(each => each.name === name);
  if (adapter?.state === 'connected') {
    // A connected channel may still carry an error, which is shown without changing the state.
    return { state: 'connected', ...(adapter.error && { lastError: adapter.error }) };
  }
  // An adapter in any state but connected counts as an error, even while the worker starts.
  if (adapter) return fail(adapter.error);
  if (worker.state === 'starting' || isStarting) return { state: 'starting' };
  // The worker runs but has no adapter for this channel. If it was asked for "a" and "b" and lists
  // only "a", then "b" is partial.
  return worker.state === 'running' ? { state: 'partial' } : fail(worker.error);
}
