import { type DaemonRecord, json } from '../answers/readAnswer.ts';
import { type QueryValue, toQuerySuffix, urlEncode } from '../queryStrings.ts';
import type { DaemonRequests, RequestMode } from '../transport/requests.ts';

/** A method of a client that is one request: what is sent for its arguments, and what comes back. */
export interface Route<Arguments extends unknown[], Answer> {
  /** Method and pattern of the path, for errors: "GET /session/:id/tasks". */
  label: string;
  /** Where the pattern differs from that of the label. */
  path: string;
  describe: (...values: Arguments) => RouteCall;
  read: (response: Response, label: string, values: Arguments) => Promise<Answer>;
}

export interface RouteCall {
  /** Fill the `:names` of the path, in their order. */
  params?: readonly string[];
  /** Fills `{action}`, in the label too. */
  action?: string;
  query?: Readonly<Record<string, QueryValue>>;
  /** Sent as JSON. */
  body?: unknown;
  /** Sent as it is. */
  data?: { bytes: BinaryData; mimeType: string };
  clientId?: string | undefined;
  signal?: AbortSignal | undefined;
  /** 0 lets the request wait as long as it takes. */
  timeoutMs?: number | ((client: DaemonRequests) => number) | undefined;
  /** Holds when the client was made without a time-out of the caller's. */
  usualTimeoutMs?: number;
  mode?: RequestMode;
  /** The daemon must list it, or nothing is sent. */
  feature?: string | false | undefined;
}

export type BinaryData = Uint8Array<ArrayBuffer> | ArrayBuffer | Blob;

/** What most methods take as their last argument. */
export interface CallOptions {
  clientId?: string | undefined;
  signal?: AbortSignal | undefined;
  timeoutMs?: number | undefined;
}

/** A row of a table of routes. A label that isn't the path itself is given with it, as a pair. */
export function route<Arguments extends unknown[] = [], Answer = DaemonRecord>(
  label: string | readonly [label: string, path: string],
  describe: (...values: Arguments) => RouteCall = () => ({}),
  read: Route<Arguments, Answer>['read'] = json,
): Route<Arguments, Answer> {
  const [name, path] = typeof label === 'string' ? [label, pathOf(label)] : label;
  return { label: name, path, describe, read };
}

/** A row, whatever its arguments are. */
export interface AnyRoute {
  label: string;
  path: string;
  describe: (...values: never) => RouteCall;
  read: (response: Response, label: string, values: never) => Promise<unknown>;
}

export type RouteTable = Readonly<Record<string, AnyRoute>>;

export type RouteMethods<Table extends RouteTable> = {
  [Name in keyof Table]: Table[Name] extends Route<infer Arguments, infer Answer>
    ? (...values: Arguments) => Promise<Answer>
    : never;
};

/** Who carries out the rows: the client itself, or one that speaks for a single workspace. */
export interface RouteCaller {
  /** Already encoded; stands for `:workspace`, which is then no parameter. */
  readonly workspaceSelector?: string;
  readonly requests: DaemonRequests;
}

type Constructor = new (...values: never[]) => RouteCaller;

/** Gives a class a method for each row. */
export function withRoutes<Base extends Constructor, Table extends RouteTable>(
  Base: Base,
  table: Table,
): new (
  ...values: ConstructorParameters<Base>
) => InstanceType<Base> & RouteMethods<Table> {
  for (const [name, row] of Object.entries(table)) {
    Object.defineProperty(Base.prototype, name, {
      value(this: RouteCaller, ...values: unknown[]) {
        return callRoute(this, row as Route<unknown[], unknown>, values);
      },
      configurable: true,
      writable: true,
    });
  }
  // The compiler doesn't see what the loop adds.
  return Base as unknown as new (
    ...values: ConstructorParameters<Base>
  ) => InstanceType<Base> & RouteMethods<Table>;
}

/** Sends what the row says, and reads the answer. */
export async function callRoute<Arguments extends unknown[], Answer>(
  { requests, workspaceSelector }: RouteCaller,
  row: Route<Arguments, Answer>,
  values: Arguments,
): Promise<Answer> {
  const call = row.describe(...values);
  if (call.feature) await requests.requireCapability(call.feature);
  const { action = '', body, data, clientId, signal, mode, usualTimeoutMs } = call;
  const label = row.label.replace('{action}', action);
  const contentType = data?.mimeType ?? (body === undefined ? undefined : 'application/json');
  const wanted = typeof call.timeoutMs === 'function' ? call.timeoutMs(requests) : call.timeoutMs;
  const timeoutMs = wanted ?? (requests.hasExplicitFetchTimeout ? undefined : usualTimeoutMs);
  return requests.fetchWithTimeout(
    `${requests.baseUrl}${fillPath(row, call, workspaceSelector)}${toQuerySuffix(call.query ?? {})}`,
    {
      method: methodOf(row.label),
      headers: requests.headers(contentType ? { 'Content-Type': contentType } : {}, clientId),
      ...(data ? { body: data.bytes } : body !== undefined && { body: JSON.stringify(body) }),
      ...(signal && { signal }),
    },
    response => row.read(response, label, values),
    { label, timeoutMs, mode },
  );
}

function fillPath({ path }: AnyRoute, call: RouteCall, selector?: string): string {
  const params = [...(call.params ?? [])];
  return path.replaceAll(/:\w+|\{action\}/g, name => {
    if (name === '{action}') return urlEncode(call.action ?? '');
    if (name === ':workspace' && selector !== undefined) return selector;
    const value = params.shift();
    // An empty one would be the address of something else, perhaps of all.
    if (!value) throw new TypeError(`${name.slice(1)} must not be empty`);
    return urlEncode(value);
  });
}

/** The same routes for a workspace that is named: `/workspace/…` becomes `/workspaces/:workspace/…`. */
export function ofNamedWorkspace<Table extends RouteTable>(table: Table): Table {
  const rename = (text: string) => text.replace('/workspace/', '/workspaces/:workspace/');
  const rows = Object.entries(table).map(([name, row]) => [
    name,
    { ...row, label: rename(row.label), path: rename(row.path) },
  ]);
  return Object.fromEntries(rows);
}

export function methodOf(label: string): string {
  return label.slice(0, label.indexOf(' '));
}

function pathOf(label: string): string {
  return label.slice(label.indexOf(' ') + 1);
}
