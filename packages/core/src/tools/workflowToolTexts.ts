/** All that the model reads about workflows before it writes one. The example runs as it stands. */

export const WORKFLOW_EXAMPLE = `export const meta = {
  name: 'review-handlers',
  description: 'Two agents review each handler, one merges their findings',
  phases: [{ title: 'Review' }, { title: 'Merge' }],
};

const FINDINGS = {
  type: 'object',
  properties: { problems: { type: 'array', items: { type: 'string' } } },
  required: ['problems'],
};

phase('Review');
const reviews = await pipeline(args.files, file =>
  parallel(
    ['correctness', 'security'].map(topic => () =>
      agent(\`Review \${file} for \${topic}. Change nothing.\`, {
        label: \`\${topic}: \${file}\`,
        agentType: 'Explore',
        schema: FINDINGS,
      }),
    ),
  ),
);
const problems = reviews.flat().flatMap(review => review?.problems ?? []);
log(\`\${problems.length} problems found\`);

phase('Merge');
return await agent(\`Merge duplicates and order by weight:\\n\${problems.join('\\n')}\`);`;

/**
 * Describes to the model what scripts can call, so a change to those functions or options has to
 * be made here as well. The example is inserted whole, and its flattening shows how failures are
 * handled: two files with two topics each give [[a, b], [c, d]], which flat turns into four
 * reviews. If one agent fails, its place holds null, and if a whole file fails, null stands in
 * place of the inner list; `review?.problems ?? []` turns either into no problems. Backticks are
 * escaped because the text is itself a template literal.
 */
export const WORKFLOW_DESCRIPTION = `Runs a script that you write and that has many agents work by a plan: in phases, side by side, with loops and conditions. Use it for many pieces of similar work, or steps that build on each other. For one to three agents use the agent tool. The user sees and approves the script first.

The script is plain JavaScript, no TypeScript: the body of an async function, so \`await\` and \`return\` work at its top level. What it returns is the result. It has the language itself and the functions below, and nothing else: no files, network, timers, \`require\` or \`import\`. Its agents have the tools for that.

- \`await agent(prompt, options)\`: an agent works on the prompt; gives its last words. It knows nothing of this conversation or of the other agents: the prompt must say everything. Throws when the agent fails. All options may be left out:
  - \`label\`: a short name for the screen
  - \`schema\`: a JSON schema with \`type: 'object'\`; the call then gives such an object in place of text
  - \`agentType\`: a type of the agent tool, such as \`'Explore'\`, which only reads
  - \`model\`: another model
  - \`isolation: 'worktree'\`: a git worktree of its own, for agents that change files side by side; the text names it at its end
  - \`workingDir\`: a worktree of this session
  - \`stallMs\`: an agent that is silent for so long is stopped; 0 for never
- \`await parallel([() => agent(…), () => agent(…)])\`: runs functions side by side and gives their results in the same order; \`null\` for each that failed
- \`await pipeline(items, (item) => …, (previous, item, index) => …)\`: takes every item through the stages, all items side by side; gives the last results; \`null\` for an item that failed
- \`phase(title)\`: what follows belongs to this phase
- \`log(text)\`: a line for the user
- \`args\`: the value given with the call
- \`budget.total\`, \`budget.spent()\`, \`budget.remaining()\`: output tokens; \`total\` is null without a cap

\`meta\` comes first, as a literal without any expressions. \`name\` and \`description\` are needed. A phase may name a \`model\` for its agents.

\`\`\`js
${WORKFLOW_EXAMPLE}
\`\`\`

Call it with \`script\`, or with \`scriptPath\` for a script that is there already. The answer names the copy of your script and a call that resumes the run: agents whose prompt and options did not change are not asked again, up to the first one that did. To change a script, edit that copy and resume. With \`run_in_background\` you go on at once, and the result comes by itself.`;

/**
 * Neither script nor scriptPath is listed as required, because either may be missing; that exactly
 * one is given is checked by the tool's validate. The minimum length matters there: an empty path
 * would count as given in validate but as absent in the invocation, which tests it for truth.
 * `args` has no type on purpose of its description, so objects, lists and plain values all pass.
 * The pattern takes wf_1a but neither wf_1A nor a bare wf_. Giving a run ID also changes the
 * permission check, which can then allow approved work without a question.
 */
export const WORKFLOW_SCHEMA = {
  type: 'object',
  properties: {
    script: { type: 'string', minLength: 1, description: 'The whole script.' },
    scriptPath: {
      type: 'string',
      minLength: 1,
      description: 'A script that was saved, or the copy of an earlier one, in place of `script`.',
    },
    args: { description: 'What the script finds in `args`: any JSON value.' },
    resumeFromRunId: {
      type: 'string',
      pattern: '^wf_[0-9a-f]+$',
      description: 'An earlier run, whose finished agents need not work again.',
    },
    run_in_background: {
      type: 'boolean',
      description: 'Go on at once. The result comes by itself, as a notification.',
    },
  },
  additionalProperties: false,
};
