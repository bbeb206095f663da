/*
 * Turns one finished change of an extension into one telemetry event. The kind picks the event,
 * and an install is split further by whether there was an earlier record. The extension manager
 * calls this after its store step has succeeded, so a failed change never gets here from there.
 */
import {
  ExtensionDisableEvent,
  ExtensionEnableEvent,
  ExtensionInstallEvent,
  ExtensionUninstallEvent,
  ExtensionUpdateEvent,
} from '../telemetry/events/interfaceEvents.ts';
import {
  logExtensionDisable,
  logExtensionEnable,
  logExtensionInstallEvent,
  logExtensionUninstall,
  logExtensionUpdateEvent,
} from '../telemetry/loggers.ts';
import type { TelemetryConfig } from '../telemetry/telemetryConfig.ts';
import type { ExtensionIdentity, ExtensionRecord } from './extensionRecord.ts';

export type ExtensionChange =
  | { kind: 'installed'; extension: ExtensionRecord; previous: ExtensionRecord | undefined }
  | { kind: 'uninstalled' | 'enabled' | 'disabled'; extension: Logged; scope?: string };

/**
 * Version and metadata are optional in the record, so a bare id and name fit too, as when an
 * extension that can't be loaded is uninstalled.
 */
type Logged = ExtensionIdentity & Pick<ExtensionRecord, 'version' | 'installMetadata'>;

export function logExtensionChange(config: TelemetryConfig, change: ExtensionChange): void {
  const { name, id, version = '', installMetadata } = change.extension;
  // The kind alone: addresses and folders are the user's business.
  const source = installMetadata?.type ?? 'unknown';
  const status = 'success';
  if (change.kind === 'installed') {
    // The earlier record decides, not the version: installing 1.0 over 1.0 is still logged as an
    // update, with 1.0 as both old and new.
    const old = change.previous?.version ?? '';
    if (!change.previous) {
      logExtensionInstallEvent(config, new ExtensionInstallEvent(name, version, source, status));
    } else {
      const event = new ExtensionUpdateEvent(name, id, version, old, source, status);
      logExtensionUpdateEvent(config, event);
    }
  } else if (change.kind === 'uninstalled') {
    logExtensionUninstall(config, new ExtensionUninstallEvent(name, status));
  } else if (change.kind === 'enabled') {
    // A missing scope is sent as empty text.
    logExtensionEnable(config, new ExtensionEnableEvent(name, change.scope ?? ''));
  } else {
    logExtensionDisable(config, new ExtensionDisableEvent(name, change.scope ?? ''));
  }
}
