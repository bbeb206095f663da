/** One entry of the settings table. What is not marked may be set in every scope and by every front end. */
export interface SettingDefinition {
  type: SettingType;
  label: string;
  description: string;
  /** In effect when no scope sets the key. The merged settings don't hold it: see `getDefaultValue`. */
  default?: unknown;
  showInDialog?: boolean;
  /** A running session neither follows it nor reads it anew. */
  requiresRestart?: boolean;
  /** How the scopes combine here. Absent: objects merge by key, other values are replaced. */
  mergeStrategy?: MergeStrategy;
  /** For an enum. */
  options?: readonly SettingOption[];
  /** For a section: the settings inside. */
  properties?: SettingsTable;
  /** For a list or a map: what its entries are. Those of a list are texts unless it says otherwise. */
  entries?: 'texts' | 'numbers' | 'records';
  /** For a number: the least and the most that counts. */
  range?: readonly [least: number, most?: number];
  /** Decides instead of the type which values count; all others are ignored, with a warning. */
  accepts?: (value: unknown) => boolean;
  /** Names the values that `accepts` takes, as in "it is not a text or a list of texts". */
  accepted?: string;
  /**
   * Left out of the guide for users, with all below it: what reads it is still to come, or only the
   * program writes it. The change that makes the setting work removes the mark.
   */
  undocumented?: true;
  /** The dotted key, set by `flattenSchema`. */
  key?: string;

  /** Never taken from a workspace file. Marks everything below a section as well. */
  workspaceRestricted?: boolean;
  /**
   * The workspace may only make this stricter. Ranks a value, or its absence, which stands for the
   * built-in behaviour; a higher number is stricter.
   */
  strictness?: (value: unknown) => number;
  /** The value may hold credentials, or a test tells whether it does. */
  secret?: boolean | ((value: unknown) => boolean);
  /** Web clients never see it, nor anything below it. Implied by `secret`. */
  sensitive?: boolean;
  /** Means nothing outside a terminal. */
  terminalOnly?: boolean;
  /** Written by the daemon's web clients, the second only while live voice is on. */
  webShell?: 'always' | 'liveVoice';
}

/** `map` has keys of the user's own, such as server names; `mixed` takes several kinds of value. */
export type SettingType =
  'boolean' | 'number' | 'string' | 'enum' | 'list' | 'section' | 'map' | 'mixed';

/**
 * - `union` joins lists.
 * - `commonNames` keeps the names that the patterns of every list cover; an empty list allows none.
 * - `commonTools` does so for tools; an empty list limits nothing.
 * - `models` joins the lists of each provider, where a later entry replaces the same model.
 */
export type MergeStrategy = 'union' | 'commonNames' | 'commonTools' | 'models';

export interface SettingOption<V extends string = string> {
  value: V;
  label: string;
}

/** The marks of a setting that has no others. */
export const atNextStart = { requiresRestart: true } as const;

/** For `accepts`, where the reader has a message of its own for each wrong value. */
export const checkedByReader = () => true;

/** For the `strictness` of a switch: a project may set it to `value` only, whatever the user says. */
export const onlyTo = (value: boolean, byDefault: boolean) => (given: unknown) =>
  (typeof given === 'boolean' ? given : byDefault) === value ? 1 : 0;

/** For the `strictness` of a budget: a project may only lower it. -1 stands for no limit. */
export const onlyLower =
  (byDefault = -1) =>
  (given: unknown) => {
    const limit = typeof given === 'number' ? given : byDefault;
    return limit === -1 ? Number.NEGATIVE_INFINITY : -limit;
  };

export type SettingsTable = Readonly<Record<string, SettingDefinition>>;

/** `Value` is the type of what files hold here; `Default` tells whether there is a default. */
export interface Setting<Value, Default = undefined> extends SettingDefinition {
  default?: Default;
  readonly [valueType]?: Value;
}
// Never set: it only carries the type.
declare const valueType: unique symbol;

export interface Section<Properties extends SettingsTable> extends SettingDefinition {
  properties: Properties;
}

type Marks<Default> = Omit<
  SettingDefinition,
  'type' | 'label' | 'description' | 'default' | 'properties'
> & { default?: Default };

export function flag<D extends boolean | undefined = undefined>(
  label: string,
  description: string,
  marks: Marks<D> = {},
): Setting<boolean, D> {
  return { type: 'boolean', label, description, ...marks };
}

export function number<D extends number | undefined = undefined>(
  label: string,
  description: string,
  marks: Marks<D> = {},
): Setting<number, D> {
  return { type: 'number', label, description, ...marks };
}

export function text<D extends string | undefined = undefined>(
  label: string,
  description: string,
  marks: Marks<D> = {},
): Setting<string, D> {
  return { type: 'string', label, description, ...marks };
}

export function choice<const V extends string, D extends V | undefined = undefined>(
  label: string,
  description: string,
  options: ReadonlyArray<SettingOption<V>>,
  marks: Marks<D> = {},
): Setting<V, D> {
  return { type: 'enum', label, description, options, ...marks };
}

export function list<T = string, D extends T[] | undefined = undefined>(
  label: string,
  description: string,
  marks: Marks<D> = {},
): Setting<T[], D> {
  return { type: 'list', label, description, ...marks };
}

/** Keys that the user chooses, all with the same kind of value. */
export function map<T>(
  label: string,
  description: string,
  marks: Marks<undefined> = {},
): Setting<Record<string, T>> {
  return { type: 'map', label, description, ...marks };
}

/** For values of several kinds, which their reader tells apart. */
export function mixed<T, D extends T | undefined = undefined>(
  label: string,
  description: string,
  marks: Marks<D> = {},
): Setting<T, D> {
  return { type: 'mixed', label, description, ...marks };
}

export function section<const P extends SettingsTable>(
  label: string,
  description: string,
  properties: P,
  marks: Marks<undefined> = {},
): Section<P> {
  return { type: 'section', label, description, properties, ...marks };
}

/** The record that a table describes. Every key may be missing. */
export type SettingsOf<Table extends SettingsTable> = {
  -readonly [K in keyof Table]?: ValueOf<Table[K]>;
};
type ValueOf<Definition> =
  Definition extends Section<infer Properties>
    ? SettingsOf<Properties>
    : Definition extends Setting<infer Value, infer _Default>
      ? Value
      : never;

/** The dotted keys of a table, sections included. */
export type KeysOf<Table extends SettingsTable> = {
  [K in keyof Table & string]: Table[K] extends Section<infer Properties>
    ? K | `${K}.${KeysOf<Properties>}`
    : K;
}[keyof Table & string];

/** The value in effect when nothing sets the key: undefined where the table has no default. */
export type DefaultOf<
  Table extends SettingsTable,
  Key extends string,
> = Key extends `${infer Head}.${infer Rest}`
  ? Head extends keyof Table
    ? Table[Head] extends Section<infer Properties>
      ? DefaultOf<Properties, Rest>
      : undefined
    : undefined
  : Key extends keyof Table
    ? Table[Key] extends Setting<infer Value, infer Default>
      ? Default extends undefined
        ? undefined
        : Value
      : undefined
    : undefined;
