// Not built yet: Terminal 2.
import { Group } from 'three';

export type T2Terminal = { root: Group; original: Group; expansion: Group };

/**
 * Both child groups are returned empty, and `buildTerminalBody`, not this function, places `root`
 * in the terminal's frame.
 */
export function buildT2Terminal(): T2Terminal {
  const [root, original, expansion] = [new Group(), new Group(), new Group()];
  root.userData.terminalId = 'T2';
  root.add(original, expansion);
  return { root, original, expansion };
}
