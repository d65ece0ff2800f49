import type { AirportCode, SceneCapabilities } from '../core/capabilities';
import { facts as kaohsiung, capabilities as kaohsiungCapabilities, page as kaohsiungPage } from './kaohsiung/facts';
import { facts as songshan, capabilities as songshanCapabilities, page as songshanPage } from './songshan/facts';
import { facts as taichung, capabilities as taichungCapabilities, page as taichungPage } from './taichung/facts';
import { facts as taoyuan, capabilities as taoyuanCapabilities, page as taoyuanPage } from './taoyuan/facts';

/**
 * Plain values that differ between the airports, for modules that have only the airport's ICAO code. What the scene
 * needs is in each airport's `airport.ts`.
 */
export type AirportFacts = {
  /** Files that only this airport's scene loads. The page may store them to work offline for a while. */
  cacheableSceneFiles: readonly string[];
  /** The airport's name in the names of data files, as in `context-facade-tags-RCKH.json`. */
  reviewName: string;
  /** Whether its scene data load in two steps: first the airport, then the buildings around it. */
  hasContextView?: true;

  /**
   * How the airport's builder places mapped roads on the terrain. Lamps and vehicles use the same heights, so that they
   * stand on the drawn surface.
   */
  roads: {
    /**
     * Height of bridges above the ground, metres. Estimated: lorries fit below, and the ramps are as steep as those of
     * motorways.
     */
    bridgeHeight: number;
    pavementHeight: number;
    /** Whether a ramp has the same slope over its whole length. Otherwise the slope changes at its map points. */
    rampsFallEvenly?: true;
    /**
     * How the airport's own roads combine with the mapped roads around it:
     * - only: there are only the airport's own roads
     * - beside: both are drawn; the airport's roads use the heights in their own data, or 0 if they have none
     * - replaced: the mapped roads replace the airport's own
     */
    ownRoads: 'only' | 'beside' | 'replaced';
    /** Ids of the mapped ways that are motorways, if the road data has no classes. */
    motorways?: ReadonlySet<string>;
    /** Whether the street lamps also light the motorways beside them, so that these need fewer of their own. */
    streetLampsLightMotorways?: true;
  };
  /**
   * Look of the boarding bridges. `wheels` is the colour of the beam above their wheels. If it is missing, the bridges
   * have neither wheels nor beam.
   */
  boardingBridges: { cabin: 'round' | 'rectangular'; wheels?: number };
  /** Brightness of the sky at night. */
  nightSkyBrightness: number;
  /** Whether the aprons include a strip along the guide line of each stand. */
  hasPavedGuides?: true;
  traffic: {
    /**
     * Whether a departing aircraft is parked at the gate that the schedule gives. Otherwise its stand is chosen by its
     * route and type.
     */
    parksAtGates?: true;
    /** Whether the stands have numbers that differ from those of their gates, so that texts must name both. */
    standNumbersDifferFromGates?: true;
    /** Whether only the scheduled time decides when boarding is announced. */
    boardsByScheduledTime?: true;
    /**
     * Whether a registry lists the ground that each aircraft occupies or has reserved, so that aircraft avoid each
     * other.
     */
    hasOccupancyRegistry?: true;
    /** Whether a track starts again when a new receiver reports a position that doesn't fit the previous ones. */
    restartsTracks?: true;
    /** Whether the list of flights links to the source of the positions. */
    linksToPositionSource?: true;
  };
  /** Whether buildings outside the terminals are simplified to plain blocks when they are far away. */
  simplifiesDistantBuildings?: true;
  /** Additional lines on a runway's card, below its size. */
  runwayFacts?: readonly (readonly [label: string, value: string])[];
  /** Whether the airport has its own bus guide, which replaces the bus panel. */
  hasBusGuide?: true;
  /** Whether music plays near the terminals. */
  hasAmbience?: true;
};

/**
 * What the airport's page and its entry on the home page show. `SCENE_CAPABILITIES` lists the features that the page
 * offers.
 */
export type AirportPage = {
  name: string;
  city: string;
  iata: string;
  lat: number;
  lon: number;
  /** Position of the top left corner of its label on the island map, in the map's units. */
  islandLabel: readonly [number, number];
  searchHint?: string;
  sources?: string;
  scenarioCaption: string;
  boardingPolicy: string;
  lightingNote?: string;
  metro: { name: string; listTitle: string; hasExpressTrains?: true };
};

export const AIRPORT_FACTS: Record<AirportCode, AirportFacts> = {
  RCTP: taoyuan,
  RCSS: songshan,
  RCKH: kaohsiung,
  RCMQ: taichung,
};

export const AIRPORT_PAGES: Record<AirportCode, AirportPage> = {
  RCTP: taoyuanPage,
  RCSS: songshanPage,
  RCKH: kaohsiungPage,
  RCMQ: taichungPage,
};

export const SCENE_CAPABILITIES: Record<AirportCode, SceneCapabilities> = {
  RCTP: taoyuanCapabilities,
  RCSS: songshanCapabilities,
  RCKH: kaohsiungCapabilities,
  RCMQ: taichungCapabilities,
};
