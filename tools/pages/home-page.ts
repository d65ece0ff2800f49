import type { Plugin } from 'vite';
import { renderHomePage } from '../../app/src/home/page/home-page';

/** Renders the home page. public/index.html only determines its address. */
export const homePage = (): Plugin => ({
  name: 'home-page',
  transformIndexHtml: {
    order: 'pre',
    handler: (html, { path }) => (path === '/index.html' ? renderHomePage() : html),
  },
});
