import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/** File beside the built pages with the licence notices of the packages that they contain. */
export const NOTICES_FILE = 'licenses.md';

/**
 * Adds the notices that Vite misses. Vite lists the packages that the pages import, but not those that the authors of
 * these packages have bundled into them.
 */
export const addMissingNotices = (): Plugin => ({
  name: 'missing-notices',
  apply: 'build',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const notices = bundle[NOTICES_FILE];
      if (notices?.type !== 'asset') throw new Error('Vite listed no licences');
      notices.source += `\n${readFileSync(join(import.meta.dirname, 'missing-notices.txt'), 'utf8')}`;
    },
  },
});
