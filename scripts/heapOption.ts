/**
 * Comes before all other imports. The size of the heap is settled when a program begins, and the options that have
 * told it are of no more use. But V8 takes the compiled form of modules, of Node.js' own too, only under the options
 * with which it was made, so a process with a larger heap would compile all of them anew.
 */
const OPTIONS = ['--max-old-space-size', '--initial-old-space-size'];

const given = OPTIONS.filter(option => process.execArgv.some(it => it.startsWith(option)));
if (given.length > 0) setFlags(given.map(option => `${option}=0`).join(' '));

/**
 * The module `node:v8` brings thirty others along, which would all be compiled anew for this one call. What lies
 * beneath it needs none. Versions of Node.js that no longer give it away take the longer path.
 */
function setFlags(flags: string): void {
  const { noDeprecation = false } = process;
  process.noDeprecation = true;
  try {
    Reflect.get(process, 'binding')('v8').setFlagsFromString(flags);
  } catch {
    process.getBuiltinModule('node:v8').setFlagsFromString(flags);
  } finally {
    process.noDeprecation = noDeprecation;
  }
}
