/** Only preview pages compare views of the terminals, and the app has none. */
export function bindTerminalReview(_options: object): never {
  throw new Error('原生 App 不提供研究預覽');
}
