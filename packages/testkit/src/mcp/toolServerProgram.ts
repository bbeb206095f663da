import { join } from 'node:path';
import { projectFolder } from '../projectFolder.ts';

/** A stand-in tool server behind pipes: node <toolServerProgram> '{"toolCount":3}' */
export const toolServerProgram: string = join(
  projectFolder,
  'packages/testkit/src/mcp/stdioServer.mjs',
);
