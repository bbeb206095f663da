// What the daemon sends isn't taken on trust: an older or newer one may send another form.
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export type Check<Value> = (value: unknown) => value is Value;
export type Shape = Readonly<Record<string, Check<unknown>>>;

type Guarded<Given> = Given extends Check<infer Value> ? Value : never;
type OptionalNames<Fields extends Shape> = {
  [Name in keyof Fields]: undefined extends Guarded<Fields[Name]> ? Name : never;
}[keyof Fields];

/** The record that a shape describes. */
export type Shaped<Fields extends Shape> = {
  [Name in Exclude<keyof Fields, OptionalNames<Fields>>]: Guarded<Fields[Name]>;
} & { [Name in OptionalNames<Fields>]?: Guarded<Fields[Name]> };

export const isText = (value: unknown): value is string => typeof value === 'string';
/** With at least one character. */
export const isName = (value: unknown): value is string => isText(value) && value !== '';
export const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';
export const isNumber = (value: unknown): value is number => Number.isFinite(value);
export const isCount = (value: unknown): value is number =>
  Number.isInteger(value) && Number(value) >= 0;
export const isAnything = (_value: unknown): _value is unknown => true;
export const isTextOrNull = (value: unknown): value is string | null =>
  value === null || isText(value);

export function isOneOf<const Values extends readonly string[]>(
  ...values: Values
): Check<Values[number]> {
  return (value): value is Values[number] => values.some(each => each === value);
}

export function isOptional<Value>(check: Check<Value>): Check<Value | undefined> {
  return (value): value is Value | undefined => value === undefined || check(value);
}

export function isListOf<Value>(check: Check<Value>): Check<Value[]> {
  return (value): value is Value[] => Array.isArray(value) && value.every(check);
}

/** Members that the shape doesn't name are allowed. */
export function isShaped<Fields extends Shape>(shape: Fields): Check<Shaped<Fields>> {
  return (value): value is Shaped<Fields> =>
    isRecord(value) && Object.entries(shape).every(([name, check]) => check(value[name]));
}

/** The members that the shape names, if all are as it says. */
export function pickShaped<Fields extends Shape>(
  value: unknown,
  shape: Fields,
): Shaped<Fields> | undefined {
  if (!isShaped(shape)(value)) return undefined;
  const record: Record<string, unknown> = value;
  const members = Object.keys(shape).flatMap(name =>
    record[name] === undefined ? [] : [[name, record[name]]],
  );
  return Object.fromEntries(members);
}
