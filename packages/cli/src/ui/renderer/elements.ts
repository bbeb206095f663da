/**
 * What the interface is made of. Its components take boxes and texts from here and do not know which
 * toolkit draws them: the interface that starts fills these in.
 */
import type * as ink from 'ink';
import type { ComponentType } from 'react';

export type { BoxProps, DOMElement, TextProps } from 'ink';

export type Elements = OwnElements &
  Pick<
    typeof ink,
    | 'Box'
    | 'Text'
    | 'Static'
    | 'measureElement'
    | 'useApp'
    | 'useIsScreenReaderEnabled'
    | 'useStdin'
    | 'useStdout'
  >;

interface OwnElements {
  /** Rows that are cut to their width already, each with its own colours. There may be thousands. */
  LaidOutRows: ComponentType<{ rows: readonly string[] }>;
}

export let Box: Elements['Box'];
export let Text: Elements['Text'];
export let Static: Elements['Static'];
export let LaidOutRows: Elements['LaidOutRows'];
export let measureElement: Elements['measureElement'];
export let useApp: Elements['useApp'];
export let useIsScreenReaderEnabled: Elements['useIsScreenReaderEnabled'];
export let useStdin: Elements['useStdin'];
export let useStdout: Elements['useStdout'];

export function fillElements(elements: Elements): void {
  ({ Box, Text, Static, LaidOutRows, measureElement } = elements);
  ({ useApp, useIsScreenReaderEnabled, useStdin, useStdout } = elements);
}
