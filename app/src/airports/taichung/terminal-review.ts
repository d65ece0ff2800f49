/**
 * Replaces the website's function that compares views of the terminals. Only preview pages call it, and the app has no
 * such pages.
 */
export function bindTerminalReview(_options: object): never {
  throw new Error('原生 App 不提供研究預覽');
}
