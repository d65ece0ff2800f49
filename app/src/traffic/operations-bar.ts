// Not built yet: the bar of coming departures, arrivals and boarding calls; the records that others hand to it are complete.

export type OperationsEntry = {
  key: string;
  code: string;
  row?: object;
  state: string;
  location?: string;
  route?: string;
  model?: string;
  observed?: boolean;
  estimated?: boolean;
  cancelled?: boolean;
};

export type OperationsSnapshot = {
  departure: OperationsEntry[];
  arrival: OperationsEntry[];
  ground: OperationsEntry[];
  /** Shown under an empty list. */
  message: string;
  timetable?: boolean;
};

export type OperationsSimulation = {
  snapshot(): OperationsSnapshot | undefined;
  select(key: string): void;
};
