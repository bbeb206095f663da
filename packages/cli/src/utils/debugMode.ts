/** Whether the environment asks for more talk at the start; `--debug` does so too. */
export function isDebugEnv(env: NodeJS.ProcessEnv = process.env): boolean {
  return ['DEBUG', 'DEBUG_MODE'].some(name => env[name] === '1' || env[name] === 'true');
}
