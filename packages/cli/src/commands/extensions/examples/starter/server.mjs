// A tool server: it gives the agent one more tool. `tarn` starts it and talks to it over its input and
// output, so print nothing to standard output. console.error is for you.
import { McpServer } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import { z } from 'zod';

const server = new McpServer({ name: 'starter', version: '1.0.0' });

server.registerTool(
  'count_words',
  {
    // The agent decides by this sentence whether the tool fits.
    description: 'Count the words and characters in a passage of text.',
    inputSchema: z.object({ text: z.string().describe('The text to measure.') }),
    annotations: { readOnlyHint: true },
  },
  ({ text }) => {
    const counts = {
      words: text.trim() === '' ? 0 : text.trim().split(/\s+/u).length,
      characters: text.length,
      charactersNoSpaces: text.replace(/\s/gu, '').length,
    };
    return { content: [{ type: 'text', text: JSON.stringify(counts) }] };
  },
);

await server.connect(new StdioServerTransport());
