/**
 * Comes before all other imports. The size of the heap is settled when a program begins, and the option that has
 * told it is of no more use. But V8 takes the compiled form of modules, of Node.js' own too, only under the options
 * with which it was made, so a process with a larger heap would compile all of them anew.
 */
const OPTION = '--max-old-space-size';

if (process.execArgv.some(argument => argument.startsWith(OPTION))) setFlag(`${OPTION}=0`);

/**
 * The module `node:v8` brings thirty others along, which would all be compiled anew for this one call. What lies
 * beneath it needs none. Versions of Node.js that no longer give it away take the longer path.
 */
function setFlag(flag: string): void {
  const { noDeprecation = false } = process;
  process.noDeprecation = true;
  try {
    Reflect.get(process, 'binding')('v8').setFlagsFromString(flag);
  } catch {
    process.getBuiltinModule('node:v8').setFlagsFromString(flag);
  } finally {
    process.noDeprecation = noDeprecation;
  }
}
