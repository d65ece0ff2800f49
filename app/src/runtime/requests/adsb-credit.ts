export const ADSB_CREDIT = '<p data-app-ferrowind-credit hidden>部分航機位置由 Ferrowind 接收站提供</p>';

/** How the server marks positions from Ferrowind's receiving station. */
const FERROWIND_RECEIVER = { source: 'Ferrowind', collection_mode: 'azure-tailscale' };

/**
 * Shows the credit for Ferrowind's receiving station while some positions on the page come from it. Returns false, and
 * changes nothing, if the payload is invalid or for another airport.
 */
export function updateAdsbSourceCredit(
  payload: unknown,
  { document = globalThis.document }: { document?: Document } = {},
): boolean {
  const { sources, airport } = (payload ?? {}) as { sources?: unknown; airport?: unknown };
  if (!Array.isArray(sources) || !document?.querySelectorAll) return false;
  const pageAirport = document.body?.dataset.airport;
  const isForOtherAirport = pageAirport && airport !== pageAirport;
  if (isForOtherAirport) return false;

  const isReceiverUsed = sources.some(
    (entry) =>
      entry?.source === FERROWIND_RECEIVER.source && entry.collection_mode === FERROWIND_RECEIVER.collection_mode,
  );
  for (const credit of document.querySelectorAll<HTMLElement>('[data-app-ferrowind-credit]'))
    credit.hidden = !isReceiverUsed;
  return true;
}
