/**
 * Whether the user wants the agent in a container: the command line decides, then `TARN_SANDBOX`,
 * then the settings. Both latter may name the program that starts containers.
 */
export function isSandboxWanted(
  option: boolean | undefined,
  setting?: boolean | string,
  env: NodeJS.ProcessEnv = process.env,
): boolean {
  const choice = option ?? (env['TARN_SANDBOX'] || setting);
  return typeof choice === 'string' ? !OFF.has(choice.trim().toLowerCase()) : choice === true;
}

const OFF: ReadonlySet<string> = new Set(['', '0', 'false', 'off', 'no']);
