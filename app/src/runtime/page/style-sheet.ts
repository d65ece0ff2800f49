/** Adds the style sheet of a feature that only some pages have. */
export const addStyleSheet = (page: Document, href: string): HTMLLinkElement =>
  page.head.appendChild(Object.assign(page.createElement('link'), { rel: 'stylesheet', href }));
