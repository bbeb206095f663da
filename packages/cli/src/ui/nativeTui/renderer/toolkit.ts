import { CliRenderer, RGBA, resolveRenderLib } from '@opentui/core';
import { createRoot, flushSync } from '@opentui/react';

/** All that is used of the second toolkit. Loading it takes a Node.js that can call native functions. */
export const toolkit = { CliRenderer, RGBA, createRoot, flushSync, allocateLink };

const links = new Map<string, number>();

/** The number by which the cells of a link know it. */
function allocateLink(url: string): number {
  const known = links.get(url);
  if (known !== undefined) return known;
  // Its types leave this one out.
  const library = resolveRenderLib() as unknown as { linkAlloc: (url: string) => number };
  const id = library.linkAlloc(url);
  links.set(url, id);
  return id;
}
