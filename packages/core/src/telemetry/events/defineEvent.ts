/** What records begin with. Their other fields are named as they are exported. */
export interface EventStamp<Name extends string = string> {
  readonly 'event.name': Name;
  /** When the record was made. */
  readonly 'event.timestamp': string;
}

/** Makes the class of a record from a function that puts the arguments under their fields. */
export function defineEvent<
  Name extends string,
  Arguments extends unknown[],
  Fields extends object,
>(
  name: Name,
  toFields: (...args: Arguments) => Fields,
): new (
  ...args: Arguments
) => EventStamp<Name> & Readonly<Fields> {
  class Event {
    constructor(...args: Arguments) {
      Object.assign(this, stamp(name), toFields(...args));
    }
  }
  // The constructor gives the class what the type promises.
  return Event as new (
    ...args: Arguments
  ) => EventStamp<Name> & Readonly<Fields>;
}

export function stamp<Name extends string>(name: Name): EventStamp<Name> {
  return { 'event.name': name, 'event.timestamp': new Date().toISOString() };
}

/** Leaves out the fields without a value, so that no attribute of that name exists. */
export function onlyGiven<Fields extends object>(fields: Fields): Fields {
  const given = { ...fields };
  for (const [field, value] of Object.entries(given)) {
    if (value === undefined) Reflect.deleteProperty(given, field);
  }
  return given;
}
