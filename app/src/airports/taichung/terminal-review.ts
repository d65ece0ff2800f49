/**
 * Stands in for the comparison of terminal views, which only preview pages offer. The app has no such pages, so this
 * function is never called there.
 */
export function bindTerminalReview(_options: object): never {
  throw new Error('原生 App 不提供研究預覽');
}
