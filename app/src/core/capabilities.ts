export const AIRPORT_CODES = ['RCTP', 'RCSS', 'RCKH', 'RCMQ'] as const;
export type AirportCode = (typeof AIRPORT_CODES)[number];

export type SceneBuilderName = 'taoyuan' | 'songshan' | 'kaohsiung' | 'taichung';
export type ScenarioName = 'current' | 'planned';
export type SourceLink = {
  title: string;
  url: string;
  date?: string | undefined;
  license?: string;
  /** Identifies the source. A page can use it to leave the source out of its list of sources. */
  id?: string;
};
export type ReadyTag =
  | 'scene'
  | 'schedule'
  | 'traffic'
  | 'weather'
  | 'metro'
  | 'apm'
  | 'export'
  | 'announcements'
  | 'ground'
  | 'observed-ground'
  | 'flight-board'
  | 'received-airframes'
  | 'display-schedule';

/**
 * The features of an airport page. The page declares them in its markup, and the airport's scene data must declare the
 * same.
 */
export type SceneCapabilities = {
  airport: AirportCode;
  scene_builder: SceneBuilderName;
  metro_provider: 'taoyuan' | 'wenhu' | 'kaohsiung' | null;
  schedule_provider: 'taoyuan' | 'songshan' | 'kaohsiung' | null;
  ready: ReadyTag[];
  scenarios: ScenarioName[];
  default_scenario: ScenarioName;
  schedule_time_basis: 'dated' | 'clock-only';
  apm: boolean;
  preview: boolean;
  model_export: string | null;
  landing_simulation: boolean;
  observed_only: boolean;
  received_display: boolean;
  retain_last_seen: boolean;
  timetable_simulation: boolean;
  source_links: SourceLink[];
};

/** Capabilities that most airport pages share. */
export const DEFAULT_CAPABILITIES = {
  schedule_time_basis: 'dated',
  apm: false,
  preview: false,
  landing_simulation: true,
  observed_only: false,
  received_display: false,
  retain_last_seen: true,
  timetable_simulation: false,
  source_links: [],
} satisfies Partial<SceneCapabilities>;

const SCENARIO_NAMES: readonly unknown[] = ['current', 'planned'];

/**
 * Checks the list of features that an airport page declares, and returns a copy. Throws if the list is incomplete or
 * for another airport.
 */
export function validateSceneCapabilities(record: unknown, airport: string): SceneCapabilities {
  const fields = (record ?? {}) as Partial<Record<keyof SceneCapabilities, unknown>>;
  const { ready: readyParts, scenarios } = fields;
  const isComplete =
    fields.airport === airport &&
    Array.isArray(readyParts) &&
    Array.isArray(scenarios) &&
    scenarios.length > 0 &&
    scenarios.every((name) => SCENARIO_NAMES.includes(name)) &&
    scenarios.includes(fields.default_scenario) &&
    typeof fields.scene_builder === 'string';
  if (!isComplete) throw new Error('機場場景設定不完整，請重新載入');

  const timeBasis = fields.schedule_time_basis ?? 'dated';
  if (timeBasis !== 'dated' && timeBasis !== 'clock-only') throw new Error('班表時間語意設定不完整');
  const hasPeopleMover = fields.apm === true && readyParts.includes('apm');
  return {
    ...(fields as SceneCapabilities),
    ready: [...readyParts],
    scenarios: [...scenarios],
    schedule_time_basis: timeBasis,
    apm: hasPeopleMover,
  };
}
