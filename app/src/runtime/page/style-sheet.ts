/** Adds a style sheet that only some pages need. */
export const addStyleSheet = (page: Document, href: string): HTMLLinkElement =>
  page.head.appendChild(Object.assign(page.createElement('link'), { rel: 'stylesheet', href }));
