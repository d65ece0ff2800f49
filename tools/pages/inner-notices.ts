import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Plugin } from 'vite';

/** Beside the built pages: what the packages in them ask to be passed on. */
export const NOTICES = 'licenses.md';

/** Vite knows the packages that the pages import. Some contain the work of others, who ask for their own notice. */
export const innerNotices = (): Plugin => ({
  name: 'inner-notices',
  apply: 'build',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const notices = bundle[NOTICES];
      if (notices?.type !== 'asset') throw new Error('Vite listed no licences');
      notices.source += `\n${readFileSync(join(import.meta.dirname, 'inner-notices.txt'), 'utf8')}`;
    },
  },
});
