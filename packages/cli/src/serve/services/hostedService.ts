/** Whatever can own services: the daemon, and each workspace runtime. */
export type ServiceHost = object;

interface OwnedService {
  name: string;
  end: () => unknown;
}

/** Called, it makes the service when there is none yet. */
export interface HostedService<Host extends ServiceHost, Service> {
  (host: Host): Service;
  /** Only what is there already: to ask a service whether it is busy must not start it. */
  peek: (host: Host) => Service | undefined;
}

const ownedBy = new WeakMap<ServiceHost, OwnedService[]>();
const ended = new WeakSet<ServiceHost>();

/**
 * A service that is made when a host first needs it and ends with that host. So a room adds one without
 * a list that knows all of them:
 *
 *     export const memoryLane = hostedService('memory tasks', runtime => new MemoryLane(runtime), lane => lane.close());
 */
export function hostedService<Host extends ServiceHost, Service>(
  name: string,
  make: (host: Host) => Service,
  end: (service: Service) => unknown = () => {},
): HostedService<Host, Service> {
  const made = new WeakMap<Host, { service: Service }>();
  const provide = (host: Host) => {
    const known = made.get(host);
    if (known) return known.service;
    if (ended.has(host)) throw new Error(`Too late for a new service: ${name}.`);
    const service = make(host);
    made.set(host, { service });
    const owned = ownedBy.get(host) ?? [];
    ownedBy.set(host, owned);
    owned.push({ name, end: () => end(service) });
    return service;
  };
  return Object.assign(provide, { peek: (host: Host) => made.get(host)?.service });
}

/** Newest first, because a service may use those that were there before it. One failure stops no other end. */
export async function endHostedServices(
  host: ServiceHost,
  onFailure: (name: string, error: unknown) => void,
): Promise<void> {
  ended.add(host);
  const owned = ownedBy.get(host) ?? [];
  for (const { name, end } of owned.splice(0).reverse()) {
    try {
      await end();
    } catch (error) {
      onFailure(name, error);
    }
  }
}
