// Prints what the classifier says when only a syntax tree can prove it.
import { classifyShellCommandSafety } from '@tarn-code/core/shell/commands/commandSafety';
import { initParser } from '@tarn-code/core/shell/commands/shellAstParser';

await initParser();
process.stdout.write(await classifyShellCommandSafety('if [ -f a ]; then cat a; fi'));
