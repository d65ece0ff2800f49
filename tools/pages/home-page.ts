import type { Plugin } from 'vite';
import { renderHomePage } from '../../app/src/home/page/home-page';

/** public/index.html only holds the address; what stands on the page is written by its modules. */
export const homePage = (): Plugin => ({
  name: 'home-page',
  transformIndexHtml: {
    order: 'pre',
    handler: (html, { path }) => (path === '/index.html' ? renderHomePage() : html),
  },
});
