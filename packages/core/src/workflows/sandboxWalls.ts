/**
 * Scripts get hold of objects from outside now and then: the error of a refused `import()`, or that of
 * a call for which the stack had no room. These must lead nowhere. The process itself may open no files
 * and start no programs; but it could reach the network.
 */
export function closeOuterRealm(): void {
  Reflect.deleteProperty(globalThis, 'require');
  const samples = [() => {}, async () => {}, function* () {}, async function* () {}];
  // They would compile text, which then sees the process.
  for (const sample of samples)
    Reflect.deleteProperty(Object.getPrototypeOf(sample), 'constructor');
  // A script that changes what all objects inherit is handed everything that Node.js works with.
  const errors = [Error, TypeError, RangeError, SyntaxError, ReferenceError, EvalError, URIError];
  for (const type of [Object, Function, Array, Promise, ...errors]) {
    Object.freeze(type.prototype);
    Object.freeze(type);
  }
}

/** Compiled and called in the context of the script, before the script is there. */
export function closeContext(): void {
  // Their memory is counted nowhere.
  const buffers = Object.getOwnPropertyNames(globalThis).filter(name =>
    /Array$|Buffer$/.test(name),
  );
  for (const name of [...buffers, 'DataView', 'Atomics', 'WebAssembly']) {
    if (name !== 'Array') Reflect.deleteProperty(globalThis, name);
  }
  // It would be handed the functions that stand above the script.
  Object.defineProperty(Error, 'prepareStackTrace', { value: undefined });
  Object.defineProperty(globalThis, 'Error', {
    value: Error,
    writable: false,
    configurable: false,
  });
}
