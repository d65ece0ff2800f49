export const ADSB_CREDIT = '<p data-app-ferrowind-credit hidden>部分航機位置由 Ferrowind 接收站提供</p>';

/**
 * Shows the credit for the receiving station while some positions on the page come from it. Returns false if the
 * payload was for another airport or invalid.
 */
export function updateAdsbSourceCredit(
  payload: unknown,
  { document = globalThis.document }: { document?: Document } = {},
): boolean {
  const { sources, airport } = (payload ?? {}) as { sources?: unknown; airport?: unknown };
  if (!Array.isArray(sources) || !document?.querySelectorAll) return false;
  const pageAirport = document.body?.dataset.airport;
  if (pageAirport && airport !== pageAirport) return false;

  const isShown = sources.some((entry) => entry?.source === 'Ferrowind' && entry.collection_mode === 'azure-tailscale');
  for (const credit of document.querySelectorAll<HTMLElement>('[data-app-ferrowind-credit]')) credit.hidden = !isShown;
  return true;
}
