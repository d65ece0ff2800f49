const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** Escapes the value for use in markup and in quoted attributes. An absent value becomes an empty text. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character]);
}

/**
 * Returns the address if it is an absolute http or https one, otherwise an empty text. Pass the result through
 * `escapeHtml` before it goes into markup.
 */
export function safeLink(value: unknown): string {
  if (typeof value !== 'string' || !URL.canParse(value)) return '';
  const url = new URL(value);
  return url.protocol === 'https:' || url.protocol === 'http:' ? url.href : '';
}

/** Like `safeLink`, but also accepts addresses within the app, such as "/#more/sources". */
export function safeExternalOrAppLink(value: unknown): string {
  const externalLink = safeLink(value);
  if (externalLink) return externalLink;
  if (typeof value !== 'string' || !value.startsWith('/')) return '';
  const appOrigin = 'https://app.invalid';
  const isWithinApp = URL.canParse(value, appOrigin) && new URL(value, appOrigin).origin === appOrigin;
  return isWithinApp ? value : '';
}

/**
 * Normalizes a text for searching: 臺 and 台 become equal, as do upper and lower case, and full and half width. Removes
 * blanks.
 */
export const normalizeForSearch = (text: string): string =>
  text.normalize('NFKC').toUpperCase().replaceAll('臺', '台').replace(/\s+/g, '');
