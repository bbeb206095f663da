import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readScript } from './readScript.ts';
import type { ModelStep } from './scriptTypes.ts';
import { startModelServer } from './startModelServer.ts';

/** `npm run model-server -- script.json`: plays a script for whoever sits at the desk, until Ctrl-C. */
export async function main(argv: string[]): Promise<void> {
  const [file] = argv;
  const script = file ? readScript(readFileSync(fromCallersFolder(file), 'utf8')) : [PARROT];
  const model = await startModelServer(script);
  if (process.env['npm_lifecycle_event']) endWithParent();

  const exports = (env: object) =>
    Object.entries(env).map(([name, value]) => `export ${name}=${quote(value)}`);
  console.log(exports(model.env).join('\n'));
  console.log(`\n# or, as an Anthropic model:\n# ${exports(model.anthropicEnv).join('\n# ')}`);
  console.log(`\n# or, as a Vururi model:\n# ${exports(model.vururiEnv).join('\n# ')}\n`);

  for (let count = 1; ; count++) {
    const { path, lastMessage, bodyText, refusal } = await model.waitForRequest(count, NO_LIMIT);
    const answer = refusal ? `refused: ${refusal}` : 'answered';
    const size = `${bodyText.length} characters`;
    console.log(
      `# ${count}. ${path} ${JSON.stringify(lastMessage.slice(0, 200))} ${size} ${answer}`,
    );
  }
}

/** The longest wait that timers know: 24 days. */
const NO_LIMIT = 2 ** 31 - 1;

const PARROT: ModelStep = { text: ['Hello from the ', 'model server.'], times: 'always' };

/** Who ends npm ends the shell that it runs scripts in, and no more. */
function endWithParent(): void {
  const parent = process.ppid;
  setInterval(() => {
    if (process.ppid !== parent) process.exit();
  }, 500).unref();
}

/** npm starts scripts in the project folder and says where it was called. */
function fromCallersFolder(file: string): string {
  return resolve(process.env['INIT_CWD'] ?? '.', file);
}

function quote(value: string): string {
  return `'${value.replaceAll("'", `'\\''`)}'`;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  await main(process.argv.slice(2)).catch(error => {
    console.error(String(error));
    process.exit(1);
  });
}
