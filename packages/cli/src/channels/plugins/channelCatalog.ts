/*
 * Describes the loaded channel plugins as plain records that clients can show, in the order of the
 * registry, with the shared form fields merged into those of the plugin.
 */
import type { ManagementField } from '@tarn-code/channel-base/channelPlugin';
import { managementFieldsWithSharedControls } from './managementFields.ts';
import { listPlugins } from './pluginRegistry.ts';

/** A kind of channel, as clients offer it. */
export interface ChannelCatalogEntry {
  type: string;
  displayName: string;
  /** False: only by hand, in the settings. */
  manageable: boolean;
  /**
   * Empty when the plugin has no form, or when the registry removed a faulty one.
   */
  fields: readonly ManagementField[];
}

export async function supportedChannelCatalog(): Promise<ChannelCatalogEntry[]> {
  return (await listPlugins()).map(
    ({ channelType, displayName, management, defaultSessionScope = 'user' }) => ({
      type: channelType,
      displayName,
      manageable: management !== undefined,
      fields: management
        ? managementFieldsWithSharedControls(management.fields, defaultSessionScope)
        : [],
    }),
  );
}
