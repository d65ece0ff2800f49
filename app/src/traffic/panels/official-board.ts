// Not built yet: the official board of Taichung's flights. The flight list has no such tab.

/** The board's last answer. */
export type OfficialBoardSnapshot = { status?: string; fetched_at?: string; [member: string]: unknown };
export type FlightBoard = { open(): void; load(): Promise<void>; snapshot(): OfficialBoardSnapshot | undefined };

export function bindFlightBoard(_options: { panel: HTMLElement | null }): FlightBoard {
  return { open() {}, load: async () => {}, snapshot: () => undefined };
}
