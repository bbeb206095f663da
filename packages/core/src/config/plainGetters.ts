import { ConfigFields } from './fields.ts';
import type { ConfigParameters } from './parameters.ts';
import { getServiceRows, type ServiceFields, type ServiceGetters } from './sessionServices.ts';
import { type SessionValues, VALUE_GETTERS } from './values.ts';

/** The getters that only read a field. Those of the plain values stand in `values.ts`. */
const FIELD_GETTERS = {
  getStorage: 'storage',
  getWorkspaceContext: 'workspaceContext',
  getContentGenerator: 'contentGenerator',
  getContentGeneratorConfig: 'contentGeneratorConfig',
  getContentGeneratorConfigSources: 'contentGeneratorConfigSources',
  getConditionalRules: 'conditionalRules',
  getStaticSystemPrefix: 'staticSystemPrefix',
} as const satisfies Record<string, keyof ConfigFields>;

type FieldGetters = {
  -readonly [Getter in keyof typeof FIELD_GETTERS]: () => ConfigFields[(typeof FIELD_GETTERS)[Getter]];
};

// The loops give the class what the type promises. The getters are ordinary methods, writable like any
// other: a derived config replaces one by assigning it.
class FieldReader extends ConfigFields {
  constructor(parameters: ConfigParameters) {
    super(parameters);
    Object.assign(this, Object.fromEntries(SERVICE_NAMES.map(name => [name, undefined])));
  }
}
const SERVICE_NAMES = getServiceRows().map(([name]) => name);
const getters = [
  ...Object.entries(VALUE_GETTERS),
  ...Object.entries(FIELD_GETTERS),
  ...SERVICE_NAMES.map(name => [`get${name[0]?.toUpperCase()}${name.slice(1)}`, name] as const),
];
// A class would copy all of its methods for each one that is added. V8 keeps an object without a prototype as a table.
const methods: object = Object.create(null);
for (const [getter, field] of getters) {
  Object.defineProperty(methods, getter, {
    value(this: Record<string, unknown>) {
      return this[field];
    },
    writable: true,
    configurable: true,
  });
}
Object.setPrototypeOf(methods, ConfigFields.prototype);
Object.setPrototypeOf(FieldReader.prototype, methods);

export const ConfigWithPlainGetters = FieldReader as new (
  parameters: ConfigParameters,
) => ConfigFields & SessionValues & FieldGetters & ServiceFields & ServiceGetters;
