const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

/** The value as text that is safe inside markup and inside quoted attributes; an absent value is empty. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character]);
}

/**
 * An outside address that may stand in a link: absolute and http or https, else empty.
 * It still needs `escapeHtml` where markup is written.
 */
export function safeLink(value: unknown): string {
  if (typeof value !== 'string' || !URL.canParse(value)) return '';
  const url = new URL(value);
  return url.protocol === 'https:' || url.protocol === 'http:' ? url.href : '';
}

/** Like `safeLink`, but an address inside the app, such as "/#more/sources", may stand in a link, too. */
export function safeAppLink(value: unknown): string {
  const outside = safeLink(value);
  if (outside || typeof value !== 'string' || !value.startsWith('/')) return outside;
  const origin = 'https://app.invalid';
  return URL.canParse(value, origin) && new URL(value, origin).origin === origin ? value : '';
}

/** The form in which a search compares texts: 臺 and 台 are one, and so are cases, widths and blanks. */
export const searchForm = (text: string): string =>
  text.normalize('NFKC').toUpperCase().replaceAll('臺', '台').replace(/\s+/g, '');
