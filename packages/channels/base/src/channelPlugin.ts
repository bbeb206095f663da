import type { ChannelBridge } from './bridge/channelBridge.ts';
import type { ChannelBase, ChannelOptions } from './channelBase.ts';
import type { ChannelConfig, ChannelKind } from './config/channelConfig.ts';

export interface LoginRequest {
  name: string;
  config: ChannelConfig;
  signal: AbortSignal;
  /** Shows a line. */
  write: (text: string) => void;
  /** Shows an address as a code for the camera of a phone. */
  showCode: (address: string) => void;
}

export interface ChannelManagement {
  fields: readonly ManagementField[];
  /** Fails with a sentence when the fields don't go together. */
  validateConfig?(config: Readonly<Record<string, unknown>>): void;
}

export interface ManagementField {
  /** Of the channel's entry in the settings. */
  key: string;
  label: string;
  /** A "secret" never leaves the machine again. */
  kind: 'string' | 'secret' | 'boolean' | 'enum' | 'record';
  required?: boolean;
  default?: string | boolean;
  description?: string;
  options?: ReadonlyArray<{ value: string; label?: string }>;
  multiline?: boolean;
  /** Of a record. */
  fields?: readonly ManagementField[];
}

/** What each adapter exports as `plugin`. The record is small: the adapter itself is loaded when it is made. */
export interface ChannelPlugin extends ChannelKind {
  /** The value of `type` in the settings. */
  channelType: string;
  displayName: string;
  /** How a form in a client sets up such a channel. */
  management?: ChannelManagement;
  /** `tarn channel login <name>`, for platforms whose bots sign in by a code that a person scans. */
  login?(request: LoginRequest): Promise<void>;
  createChannel(
    name: string,
    config: ChannelConfig,
    bridge: ChannelBridge,
    options: ChannelOptions,
  ): ChannelBase | Promise<ChannelBase>;
}
