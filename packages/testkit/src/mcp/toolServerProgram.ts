import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { projectFolder } from '../projectFolder.ts';

/**
 * A stand-in tool server behind pipes: node <toolServerProgram> '{"toolCount":3}'. In one file, because
 * tests start hundreds of them, and finding the parts of the protocol library takes half of each start.
 */
export const toolServerProgram: string = await (
  await import(pathToFileURL(join(projectFolder, 'scripts/build/bundle.mjs')).href)
).bundleScript('packages/testkit/src/mcp/stdioServer.mjs', { minify: true });
