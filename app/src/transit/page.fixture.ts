import { renderAirportPage } from '../scene/page/airport-page';

/** Fills the document with the markup of an airport's page, without scripts, images and style sheets. */
export function openAirportPage(icao: string): void {
  const body = /<body[^>]*>(.*)<\/body>/s.exec(renderAirportPage(icao))![1];
  document.body.innerHTML = body.replace(/<script.*?<\/script>|<(?:img|link)\b[^>]*>/gs, '');
}

export const find = (selector: string): HTMLElement => document.querySelector(selector)!;
export const textOf = (selector: string): string => find(selector).textContent ?? '';
export const closeCard = (): void => {
  find('#detail').hidden = true;
};
/** Waits until requests with immediate responses have been handled. */
export const settle = (): Promise<unknown> => new Promise((resolve) => setTimeout(resolve, 5));
