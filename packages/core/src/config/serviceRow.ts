/** What the table of the services says of each: when it is made, how it ends, whose it is. */
import type { Config } from './config.ts';
import type { InitializeOptions } from './lifecycle.ts';

/**
 * The steps of a start. The services of one step are made side by side, and may ask `Config` for those
 * of the steps before. `startSteps.ts` says what else happens between them.
 */
export const START_STEPS = [
  'telemetry',
  'files',
  'extensions',
  'skills',
  'rules',
  'messages',
  'hooks',
  'store',
  'transcript',
  'rewinding',
  'goals',
  'background',
  'servers',
  'tools',
  'schedules',
  'conversation',
] as const;
export type StartStep = (typeof START_STEPS)[number];

export interface ServiceRow<Service> {
  /** `on demand`: made by the first `config.startService(name)`, or set by the host. */
  start: StartStep | 'on demand';
  /**
   * A window can go on with another session, as with `/clear`. What belongs to the session is then
   * ended and made anew; what belongs to the window stays.
   */
  belongsTo: 'session' | 'window';
  /**
   * Loads the module by `import()`, so that a service costs nothing before it is made. Gives nothing
   * when this session has no such service.
   */
  make: ServiceFactory<Service>;
  /** Ends what the service does by itself. It can still write into the transcript. */
  stop?(service: Service): unknown;
  /** Lets go of processes, connections and timers. Hosts may ask for this without `stop`. */
  release?(service: Service): unknown;
}

/** Makes one thing for a session; nothing when this session has none. */
export type ServiceFactory<Made> = (
  config: Config,
  options: InitializeOptions,
) => Made | undefined | Promise<Made | undefined>;
