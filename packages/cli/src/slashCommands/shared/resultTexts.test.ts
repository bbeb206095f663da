/*
 * Checks that rows of context use fit a given width by shortening names while the figures stay
 * whole. The long file name uses characters two columns wide, so counting characters would not be
 * enough.
 */
import { expect, test } from 'vitest';
import { stringWidth } from '../../text/textWidth.ts';
import type { ContextUsage } from './contextData.ts';
import { renderContextRows } from './resultTexts.ts';

const usage: ContextUsage = {
  type: 'context_usage',
  model: 'm',
  window_size_tokens: 100_000,
  used_tokens: 9_000,
  breakdown: {
    system_prompt_tokens: 1_000,
    builtin_tools_tokens: 2_000,
    mcp_tools_tokens: 0,
    memory_files_tokens: 3_000,
    skills_tokens: 0,
    messages_tokens: 3_000,
  },
  compaction_reserve_tokens: 20_000,
  estimated: false,
  memory_files: [{ name: `docs/${'記憶'.repeat(30)}.md`, tokens: 3_000 }],
};

test.each([56, 36, 20])('in %d columns names are cut and figures are not', width => {
  const rows = renderContextRows(usage, width).filter(row => row.startsWith(' '));
  for (const row of rows) {
    // The figures can't shrink, so at 20 columns a row may still take up to 28.
    expect(stringWidth(row)).toBeLessThanOrEqual(Math.max(width, 28));
    expect(row).toMatch(/tokens \(\d+\.\d%\)$/);
  }
  expect(renderContextRows(usage).at(-1)).toContain('.md 3k');
});
