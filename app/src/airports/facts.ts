import type { AirportCode, SceneCapabilities } from '../core/capabilities';
import { facts as kaohsiung, capabilities as kaohsiungCapabilities, page as kaohsiungPage } from './kaohsiung/facts';
import { facts as songshan, capabilities as songshanCapabilities, page as songshanPage } from './songshan/facts';
import { facts as taichung, capabilities as taichungCapabilities, page as taichungPage } from './taichung/facts';
import { facts as taoyuan, capabilities as taoyuanCapabilities, page as taoyuanPage } from './taoyuan/facts';

/**
 * What is special about an airport in plain values, for all code that is told an airport's code and nothing else.
 * What its scene is made from stands in its `airport.ts`.
 */
export type AirportFacts = {
  /** The files that only its scene reads. A page may keep them for a time without a connection. */
  cacheableSceneFiles: readonly string[];
  /** Under which the review of its buildings is kept. */
  reviewName: string;
  /** Its scene data come in two views: first the airport, then the houses around it. */
  hasContextView?: true;

  /** How its builder lays mapped roads over the terrain, so that what stands on a road stands on what is drawn. */
  roads: {
    /** Metres above the ground. By eye: a bridge clears a lorry below, its ramps are as steep as motorway ramps get. */
    bridge: number;
    pavement: number;
    /** Ramps fall evenly; else each piece of road lies straight from one map point to the next. */
    rampsFallEvenly?: true;
    /**
     * What becomes of the airport's own roads where the map has more around it: there are only these, or they are drawn
     * beside the others, at their own heights and level where they have none, or the others take their place.
     */
    own: 'only' | 'beside' | 'replaced';
    /** Numbers of the mapped ways that are motorways, where roads come without a class. */
    motorways?: ReadonlySet<string>;
    /** The lamps of its streets already light the motorways beside them. */
    streetLampsCount?: true;
  };
  /** Bridges with wheels have a colour for their beam. */
  boardingBridges: { cabin: 'round' | 'rectangular'; wheels?: number };
  /** The sky's light that is left at night. */
  nightSky: number;
  /** Its aprons reach along the guide lines of its stands. */
  hasPavedGuides?: true;
  traffic: {
    /** Departures stand at the gate that the schedule names; elsewhere, where their route and type suggest. */
    parksAtGates?: true;
    /** Gates have other numbers than stands, and texts tell them apart. */
    hasGatesApart?: true;
    /** The scheduled time alone says when a flight is called. */
    callsByTime?: true;
    /** One registry tells everything on the ground what it must not touch. */
    hasGroundRegistry?: true;
    /** A change to a receiver that disagrees begins a new track. */
    restartsTracks?: true;
    /** The list of flights links to the page that its positions name. */
    linksToPositions?: true;
  };
  /** Buildings outside its terminals are drawn as plain blocks from afar. */
  simplifiesOutskirts?: true;
  /** What the card of a runway tells besides its size. */
  runwayFacts?: readonly (readonly [label: string, value: string])[];
  /** A guide of its own takes the place of the panel for buses. */
  hasBusGuide?: true;
  /** Music plays near its terminals. */
  hasAmbience?: true;
};

/** The words of its page and its entry on the home page. What its page offers follows from its capabilities. */
export type AirportPage = {
  name: string;
  city: string;
  iata: string;
  lat: number;
  lon: number;
  /** Corner of its label on the island map, in map units. */
  islandLabel: readonly [number, number];
  searchHint?: string;
  sources?: string;
  scenarioCaption: string;
  boardingPolicy: string;
  lightingNote?: string;
  metro: { name: string; list: string; hasExpress?: true };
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
