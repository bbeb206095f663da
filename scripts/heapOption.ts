/**
 * Comes before all other imports. The size of the heap is settled when a program begins, and the option that has
 * told it is of no more use. But V8 takes the compiled form of modules, of Node.js' own too, only under the options
 * with which it was made, so a process with a larger heap would compile all of them anew.
 */
const OPTION = '--max-old-space-size';

if (process.execArgv.some(argument => argument.startsWith(OPTION))) {
  process.getBuiltinModule('node:v8').setFlagsFromString(`${OPTION}=0`);
}
