// Builds and installs what the scenarios run. They would do it themselves, but one step after the other,
// while nearly the whole machine waits. Here it is done beside other tests.
import { pathToFileURL } from 'node:url';
import { bundleScript } from './bundle.mjs';

const program = await bundleScript('e2e/support/buildProgram.ts');
/** @type {typeof import('../../e2e/support/buildProgram.ts')} */
const { setup } = await import(pathToFileURL(program).href);
await setup();
