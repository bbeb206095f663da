/*
 * One follower is fed an answer that grows by 997 characters a step, as a stream would bring it.
 * Each step draws the whole text and the shortened one, and compares their last rows and the total
 * of rows, with the hidden ones added.
 */
import { expect, test } from 'vitest';
import { CODE_INDENT, drawMarkdown } from './drawMarkdown.ts';
import { OpenCodeFollower } from './openCode.ts';
import { findSafeSplit } from './sourceBlocks.ts';

const HEIGHT = 20;
const WIDTH = 40;

test('a long block that grows is drawn as the whole text would be, as far as it is seen', () => {
  const line = 'const value = compute(1, "two"); // longer than a row\n\n  short\n';
  const intro = 'Look:\n\n';
  const answer = `${intro}~~~ts\n${line.repeat(600)}~~~\n\nAnd then:\n\n\`\`\`\n${line.repeat(300)}`;
  const follower = new OpenCodeFollower();
  const options = {
    contentWidth: WIDTH,
    isPending: true,
    showsLinks: false,
    enableInlineMath: true,
  };
  const draw = (text: string) =>
    drawMarkdown(text, options).flatMap(({ rows }) => rows.map(row => row.text));
  const codeEnd = answer.indexOf('~~~\n\nAnd');
  for (let end = 0; end < answer.length; end += 997) {
    const text = answer.slice(0, end);
    const whole = draw(text);
    const seen = follower.leaveOutUnseen(text, HEIGHT, WIDTH - CODE_INDENT);
    const drawn = draw(seen.text);
    expect(drawn.slice(-HEIGHT)).toEqual(whole.slice(-HEIGHT));
    expect(drawn.length + seen.rows).toBe(whole.length);
    if (end > 1000 && end < codeEnd) {
      // "Look:" and its two line breaks are 7 characters, so the cut at 6 leaves the blank line to
      // the rest.
      expect(findSafeSplit(text)).toBe(intro.length - 1);
      if (end > 12_000) expect(drawn.length).toBeLessThan(2 * HEIGHT + 10);
    }
  }
});
