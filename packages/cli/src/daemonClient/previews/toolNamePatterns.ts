// By these, tools are known that say nothing else about themselves.

/** `write_file`, `str_replace_editor`; not `WriteFile`. */
export const WRITE_INTENT =
  /(?:^|[_-])(?:write|create|edit|replace|save|update|overwrite|modify|patch|generate)(?:$|[_-])/i;
export const READ = /read|view|cat/i;
/** `task`, `run_subagent`, `spawn-task`. */
export const DELEGATE = /^task$|(?:^|_)(?:delegate|subagent|spawn[_-]?task)$/i;
export const SEARCH = /grep|search|find|ripgrep|rg|glob|lookup/i;
export const IMAGE_GENERATION =
  /image[_-]?gen|generate[_-]?image|diffusion|dalle|imagen|flux|midjourney|sora/i;
export const CODE_TOOL = /repl|format|prettier|eslint|tsc|compile|exec[_-]?code/i;
