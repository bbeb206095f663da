/*
 * Turns Mermaid source into a picture for terminals that speak the kitty protocol, and keeps each
 * result. Looking up and drawing both start from the same plan, whose key covers the source, the
 * room and the renderer, so a lookup finds what a drawing with equal input has stored. Drawing
 * first asks for a finished result, then joins a run under way, and only then reuses or renders
 * the PNG and shapes it for the room. Failures are stored as results with a reason. Without the
 * protocol or the renderer there is no plan, and both give undefined.
 */
import { findMmdc, renderMermaidPng } from './externalRenderers.ts';
import { fitImageToTerminal } from './fitImage.ts';
import { detectTerminalImageProtocol } from './imageProtocol.ts';
import { createKittyImage } from './kittyImage.ts';
import { readValidatedInlinePngSize } from './pngChecks.ts';
import {
  createCacheKey,
  type DiagramRenderResult,
  digest,
  findDiagram,
  findPng,
  remember,
  rememberPng,
} from './renderCaches.ts';

/**
 * The space and the terminal a picture is meant for. Without an env that of the process counts.
 */
export interface DiagramRoom {
  contentWidth: number;
  availableTerminalHeight?: number;
  env?: NodeJS.ProcessEnv;
  isTerminal?: boolean;
}

/** The picture of a diagram if it was drawn before; nothing while there is none. */
export function findDiagramImage(
  source: string,
  room: DiagramRoom,
): DiagramRenderResult | undefined {
  const plan = planDiagramImage(source, room);
  return plan && findDiagram(plan.key);
}

/** Has the picture drawn. A diagram that could not be drawn is not tried again. */
export async function renderDiagramImage(
  source: string,
  room: DiagramRoom,
): Promise<DiagramRenderResult | undefined> {
  const plan = planDiagramImage(source, room);
  if (!plan) return undefined;
  const { key, mmdc, env } = plan;
  const known = findDiagram(key);
  if (known) return known;
  // Calls with the same key share one drawing. The entry goes when it settles, and by then draw
  // has stored its result, so a later call finds that instead. Should draw reject, nothing is
  // stored and the next call starts anew.
  const result = (running.get(key) ?? draw()).finally(() => running.delete(key));
  running.set(key, result);
  return result;

  async function draw(): Promise<DiagramRenderResult> {
    // Another width needs another shape, but not another drawing.
    const pngKey = digest([source, mmdc.command]);
    const cached = findPng(pngKey);
    const rendered = cached
      ? ({ ok: true, png: cached } as const)
      : await renderMermaidPng(source, mmdc, env);
    // A renderer that reports success may still have written something else, so the bytes must
    // prove to be a PNG with a readable size before they are kept.
    const size = rendered.ok ? readValidatedInlinePngSize(rendered.png) : undefined;
    let drawn: DiagramRenderResult;
    if (rendered.ok && size) {
      rememberPng(pngKey, rendered.png);
      const { contentWidth, availableTerminalHeight } = room;
      const shape = fitImageToTerminal(size, contentWidth, availableTerminalHeight, env);
      drawn = { kind: 'terminal-image', ...createKittyImage(rendered.png, shape) };
    } else {
      // Two ways to fail: the renderer's own error, or output that didn't pass the check.
      const reason = rendered.ok ? 'The diagram renderer made no valid PNG image.' : rendered.error;
      drawn = { kind: 'unavailable', reason };
    }
    remember(key, drawn);
    return drawn;
  }
}

/**
 * Drawings under way, by the key of their plan.
 */
const running = new Map<string, Promise<DiagramRenderResult>>();

function planDiagramImage(source: string, room: DiagramRoom) {
  const { contentWidth, availableTerminalHeight, env = process.env, isTerminal } = room;
  const protocol = detectTerminalImageProtocol(env, isTerminal);
  // The other protocol has no placeholders: its pictures would have to be painted over printed rows.
  if (protocol !== 'kitty') return undefined;
  const mmdc = findMmdc(env);
  if (!mmdc) return undefined;
  // Part of the key, so that another command or other arguments don't get a picture made by the
  // former ones.
  const mermaidCommand = [mmdc.command, ...mmdc.args].join(' ');
  const parts = {
    source,
    contentWidth,
    availableTerminalHeight,
    renderer: protocol,
    mermaidCommand,
  };
  return { key: createCacheKey(parts, env), mmdc, env };
}
