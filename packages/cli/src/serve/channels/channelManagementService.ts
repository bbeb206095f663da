import { PairingStore } from '@tarn-code/channel-base/access/pairingStore';
import type { ChannelPlugin } from '@tarn-code/channel-base/channelPlugin';
import { parseChannelConfig } from '@tarn-code/channel-base/config/channelConfig';
import { getWorkspaceChannelsFolder } from '@tarn-code/channel-base/state/channelPaths';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  type ChannelCatalogEntry,
  supportedChannelCatalog,
} from '../../channels/plugins/channelCatalog.ts';
import { managementFieldsWithSharedControls } from '../../channels/plugins/managementFields.ts';
import { getPlugin } from '../../channels/plugins/pluginRegistry.ts';
import type { SettingsWorkspace } from '../services/settings/persistSettings.ts';
import { ChannelWorkerControlError } from './channelErrors.ts';
import { isAllChannelSelectionName } from './channelSelection.ts';
import { WorkspaceChannelSettingsStore } from './channelSettingsStore.ts';
import {
  type ChannelView,
  describeChannel,
  describeRuntime,
  listSecretKeys,
} from './channelView.ts';
import type { DaemonChannels } from './channelWorkers.ts';
import { restoreHiddenValues } from './hiddenValues.ts';
import { assertManagedConfig } from './managedConfig.ts';
import { applySecretUpdate, type SecretUpdate } from './secretUpdates.ts';
import type { ServedChannel } from './servedChannels.ts';

export interface ChannelUpsert {
  expectedRevision: string;
  config: Readonly<Record<string, unknown>>;
  secrets: Readonly<Record<string, SecretUpdate>>;
}

export interface ChannelList {
  revision: string;
  kinds: ChannelCatalogEntry[];
  channels: ChannelView[];
}

export interface ChangedChannel {
  revision: string;
  channel: ChannelView;
}

type AssertOpen = () => void;

/** The channels of one workspace, as its clients set them up and run them. */
export class ChannelManagementService {
  private readonly workspaceCwd: string;
  private readonly store: WorkspaceChannelSettingsStore;
  private readonly channels: Pick<DaemonChannels, 'manager' | 'getManager'>;
  private readonly readServed: () => ReadonlyMap<string, ServedChannel>;
  /** Why the last attempt to run a channel has failed. The next success clears it. */
  private readonly diagnostics = new Map<string, string>();

  constructor(
    workspace: SettingsWorkspace,
    channels: Pick<DaemonChannels, 'manager' | 'getManager'>,
    readServed: () => ReadonlyMap<string, ServedChannel>,
  ) {
    this.workspaceCwd = workspace.workspaceCwd;
    this.store = new WorkspaceChannelSettingsStore(workspace);
    this.channels = channels;
    this.readServed = readServed;
  }

  async list(): Promise<ChannelList> {
    const { revision } = this.store.read();
    const views = await Promise.all(this.listNames().map(name => this.describe(name)));
    return { revision, kinds: await supportedChannelCatalog(), channels: views };
  }

  /** With those who wait, and those who were let in. */
  async read(name: string): Promise<ChangedChannel & { pairing: object }> {
    const channel = await this.describe(name);
    const store = this.openPairing(name);
    const requests = store.readActive().map(({ code, subject, senderName, createdAt }) => ({
      code,
      subject,
      senderName,
      createdAt,
    }));
    const approvals = {
      users: store.readAllowlist('user'),
      groups: store.readAllowlist('group'),
    };
    return { revision: this.store.read().revision, channel, pairing: { requests, approvals } };
  }

  /** A channel that runs is started anew. When that fails, the file keeps the new settings. */
  async upsert(
    name: string,
    { expectedRevision, config, secrets }: ChannelUpsert,
    assertOpen: AssertOpen,
  ): Promise<ChangedChannel> {
    const plugin = await requireManageable(config['type']);
    assertOpen();
    this.assertOwn(name);
    const change = (present: unknown) => {
      const previous = isRecord(present) ? present : {};
      const entry = mergeEntry({ plugin, config, secrets, previous });
      const { fields } = plugin.management ?? { fields: [] };
      const scope = plugin.defaultSessionScope ?? 'user';
      assertManagedConfig(entry, previous, managementFieldsWithSharedControls(fields, scope));
      this.assertUsable(name, entry, plugin);
      return entry;
    };
    await this.store.writeEntry(name, expectedRevision, change, assertOpen);
    if (this.isEnabled(name)) await this.restart(name).catch(() => {});
    return this.tellChanged(name);
  }

  async remove(name: string, expectedRevision: string, assertOpen: AssertOpen): Promise<object> {
    this.requireChannel(name);
    this.assertOwn(name);
    await this.store.writeEntry(name, expectedRevision, () => undefined, assertOpen);
    const withoutName = (names: readonly string[]) => names.filter(each => each !== name);
    await this.store.writeStartupNames(undefined, withoutName, assertOpen);
    this.diagnostics.delete(name);
    if (this.isEnabled(name)) await this.switch([name], false);
    return { revision: this.store.read().revision };
  }

  /** Whether it starts with the daemon. */
  async setStartup(
    name: string,
    { expectedRevision, enabled }: { expectedRevision: string; enabled: boolean },
    assertOpen: AssertOpen,
  ): Promise<ChangedChannel> {
    this.requireChannel(name);
    this.assertOwn(name);
    const { channels } = this.store.read();
    const change = (names: readonly string[]) => {
      const isAll = names.some(isAllChannelSelectionName);
      if (enabled) return isAll || names.includes(name) ? names : [...names, name];
      return (isAll ? [...channels.keys()] : names).filter(each => each !== name);
    };
    await this.store.writeStartupNames(expectedRevision, change, assertOpen);
    return this.tellChanged(name);
  }

  approve(name: string, code: string): object {
    this.requireChannel(name);
    const request = this.openPairing(name).approve(code);
    if (request) return { approved: request.subject };
    throw new ChannelWorkerControlError('channel_not_found', 'No open request has this code.');
  }

  revoke(name: string, subject: { type: 'user' | 'group'; id: string }): object {
    this.requireChannel(name);
    const store = this.openPairing(name);
    if (store.isApproved(subject) && store.revoke(subject.id)) return { revoked: subject };
    throw new ChannelWorkerControlError('channel_not_found', 'This one had not been let in.');
  }

  start(name: string): Promise<void> {
    return this.tryToRun(name, names => this.switch(names, true));
  }

  stop(name: string): Promise<void> {
    return this.tryToRun(name, names => this.switch(names, false));
  }

  restart(name: string): Promise<void> {
    return this.tryToRun(name, async names => {
      const manager = await this.channels.getManager();
      const isRunning = names.some(each => this.isEnabled(each));
      await (isRunning ? manager.reload(this.workspaceCwd) : this.switch(names, true));
    });
  }

  async tellChanged(name: string): Promise<ChangedChannel> {
    return { revision: this.store.read().revision, channel: await this.describe(name) };
  }

  private async tryToRun(name: string, run: (names: string[]) => Promise<void>): Promise<void> {
    const names = isAllChannelSelectionName(name) ? this.listNames() : [name];
    for (const each of names) this.requireChannel(each);
    try {
      await run(names);
      for (const each of names) this.diagnostics.delete(each);
    } catch (error) {
      for (const each of names) this.diagnostics.set(each, getErrorMessage(error));
      throw error;
    }
  }

  private async switch(names: readonly string[], isOn: boolean): Promise<void> {
    const manager = await this.channels.getManager();
    await manager.setChannelsEnabled(this.workspaceCwd, names, isOn);
  }

  private isEnabled(name: string): boolean {
    return this.channels.manager?.isEnabled({ name, workspaceCwd: this.workspaceCwd }) ?? false;
  }

  private async describe(name: string): Promise<ChannelView> {
    const channel = this.requireChannel(name);
    const type = isRecord(channel.entry) ? channel.entry['type'] : undefined;
    const plugin = typeof type === 'string' && type ? await getPlugin(type) : undefined;
    return describeChannel({ ...channel, name, plugin, runtime: this.runtimeFor(name) });
  }

  private runtimeFor(name: string): ChannelView['runtime'] {
    const lastError = this.diagnostics.get(name);
    if (lastError !== undefined) return { state: 'error', lastError };
    const { manager } = this.channels;
    if (!manager) return { state: 'stopped' };
    return describeRuntime(name, this.workspaceCwd, manager.state, this.isEnabled(name));
  }

  private listNames(): string[] {
    return [...this.readServed().keys()];
  }

  private requireChannel(name: string): ServedChannel {
    const channel = this.readServed().get(name);
    if (channel) return channel;
    const message = `This workspace has no channel "${name}".`;
    throw new ChannelWorkerControlError('channel_not_found', message);
  }

  /** One in the project's settings would take its place, without its secrets. */
  private assertOwn(name: string): void {
    if (this.readServed().get(name)?.scope !== 'user') return;
    const message = `The channel "${name}" stands in your own settings, and is changed there.`;
    throw new ChannelWorkerControlError('channel_settings_invalid', message);
  }

  private openPairing(name: string): PairingStore {
    return new PairingStore(name, getWorkspaceChannelsFolder(this.workspaceCwd));
  }

  /** What the form can't know: fields that don't go together. */
  private assertUsable(name: string, entry: Record<string, unknown>, plugin: ChannelPlugin): void {
    try {
      parseChannelConfig(name, entry, this.workspaceCwd, { resolveEnvVars: false, kind: plugin });
      plugin.management?.validateConfig?.(entry);
    } catch (error) {
      throw new ChannelWorkerControlError('channel_settings_invalid', getErrorMessage(error));
    }
  }
}

async function requireManageable(type: unknown): Promise<ChannelPlugin> {
  const plugin = await getPlugin(String(type));
  if (plugin?.management) return plugin;
  const reason = plugin
    ? `Channels of the type "${plugin.channelType}" are set up by hand, in the settings.`
    : `There is no channel type "${String(type)}".`;
  throw new ChannelWorkerControlError('channel_settings_invalid', reason);
}

function mergeEntry({
  plugin,
  config,
  secrets,
  previous,
}: Pick<ChannelUpsert, 'config' | 'secrets'> & {
  plugin: ChannelPlugin;
  previous: Readonly<Record<string, unknown>>;
}): Record<string, unknown> {
  const secretKeys = listSecretKeys(plugin);
  const misplaced =
    Object.keys(config).find(key => secretKeys.includes(key)) ??
    Object.keys(secrets).find(key => !secretKeys.includes(key));
  if (misplaced !== undefined) {
    throw new ChannelWorkerControlError(
      'channel_settings_invalid_secret',
      `Channel field "${misplaced}" stands in the wrong place: secrets go into \`secrets\`, and all else into \`config\`.`,
    );
  }
  const entry = restoreHiddenValues(config, previous);
  // A secret of another kind of channel is of no use to this one.
  const known = previous['type'] === config['type'] ? previous : {};
  const values = secretKeys.flatMap(key => {
    const update = secrets[key] ?? { operation: 'preserve' as const };
    const value = applySecretUpdate(Object.hasOwn(known, key) ? known[key] : undefined, update);
    return value === undefined ? [] : [[key, value]];
  });
  return { ...(isRecord(entry) ? entry : {}), ...Object.fromEntries(values) };
}
