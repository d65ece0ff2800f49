// Footprints have parts with heights, so that vehicles can drive under a wing. The usual parts fit jets. On a
// turboprop, the wing and the tailplane are higher up, and there are propellers. This file adds these parts.

import {
  boundsOfParts,
  createMovingFootprint,
  type Footprint,
  type FootprintTemplate,
  footprintPart,
  footprintTemplate,
} from '../../../aircraft/placement/footprints';
import { type AircraftProfile, aircraftProfileFor } from '../../../aircraft/types/profiles';
import type { PlanPoint } from '../../../core/plan';

/** `includesAllParts` is set if the footprint also has the parts that are specific to turboprops. */
type AircraftFootprint = Footprint & { includesAllParts?: true };
type Parts = FootprintTemplate['parts'];

const MARGIN_M = { plan: 0.2, height: 0.3 };
/** Aircraft are drawn slightly higher than their profile says: `low` metres on an apron, `high` metres on a runway. */
const SETTLED_M = { low: 0.05, high: 0.27 };
const AIRLINER = { engineAsideM: 4.05, nacelleOfRadius: 3.15 };
const TRANSPORT = { enginesOfHalfSpan: [0.31, 0.56], nacelleOfRadius: 5.2 };
const USUAL_PROPELLER_M = 1.965;
const PROPELLER_HALF_DEPTH_M = 0.12;

/**
 * Returns the outlines of a turboprop's wing, tailplane, engines and propellers, with a margin. The numbers are shares
 * of the aircraft's length, span or fuselage radius. The wing has the same outline as in `footprintTemplate`, but is
 * higher.
 */
function buildTurbopropParts(profile: AircraftProfile): Parts {
  const { length, span, height, cg, engine, cargo, tTail, propellerRadius = USUAL_PROPELLER_M } = profile;
  const { plan, height: clearance } = MARGIN_M;
  const halfSpan = span / 2;
  const radius = profile.width / 2;
  const wingY = 0.9 * radius;
  const tailY = tTail ? height - cg - 0.5 : 0.34 * radius;
  const engineY = wingY - 0.96 * engine;
  const nacelleLength = engine * (cargo ? TRANSPORT : AIRLINER).nacelleOfRadius;
  const nacelleAheadM = 0.08 * length;
  const propellerAheadM = nacelleAheadM + 0.54 * nacelleLength + 0.25;
  const propellerReachM = propellerRadius + plan;
  const engineOffsets = cargo ? TRANSPORT.enginesOfHalfSpan.map((share) => share * halfSpan) : [AIRLINER.engineAsideM];

  const heightBand = (y: number, below: number, above = below) => ({
    minY: cg + SETTLED_M.low + y - below,
    maxY: cg + SETTLED_M.high + y + above,
  });
  const rectangle = (along: number, halfLength: number, across: number, halfWidth: number): PlanPoint[] => [
    [along - halfLength, across - halfWidth],
    [along + halfLength, across - halfWidth],
    [along + halfLength, across + halfWidth],
    [along - halfLength, across + halfWidth],
  ];

  return [-1, 1].flatMap((side): Parts => {
    const wingTip = (halfSpan + plan) * side;
    const tailTip = (0.34 * halfSpan + plan) * side;
    const wing: PlanPoint[] = [
      [0.075 * length, 0.7 * radius * side],
      [-0.035 * length, 0.55 * halfSpan * side],
      [-0.05 * length + plan, wingTip],
      [-0.05 * length - 0.038 * span - plan, wingTip],
      [-0.145 * length, 0.55 * halfSpan * side],
      [-0.13 * length, 0.7 * radius * side],
    ];
    const tailplane: PlanPoint[] = [
      [-0.32 * length, 0],
      [-0.435 * length, tailTip],
      [-0.48 * length - plan, tailTip],
      [-0.44 * length, 0],
    ];
    return [
      { polygon: wing, ...heightBand(wingY, 0.17 * radius + clearance, 0.35 + 0.17 * radius + clearance) },
      { polygon: tailplane, ...heightBand(tailY, 0.46, 1.06) },
      ...engineOffsets.flatMap((aside) => [
        {
          polygon: rectangle(nacelleAheadM, 0.55 * nacelleLength, aside * side, engine + plan),
          ...heightBand(engineY, engine + clearance),
        },
        {
          polygon: rectangle(propellerAheadM, PROPELLER_HALF_DEPTH_M, aside * side, propellerReachM),
          ...heightBand(engineY, propellerReachM),
        },
      ]),
    ];
  });
}

const partsByModel = new Map<string, Parts | null>();

/** Returns the wing, tailplane, engines and propellers of a turboprop. Null for jets and vehicles. */
function turbopropPartsOf(model: string): Parts | null {
  const knownParts = partsByModel.get(model);
  if (knownParts !== undefined) return knownParts;
  const profile = aircraftProfileFor(model);
  const parts = profile.turboprop ? buildTurbopropParts(profile) : null;
  partsByModel.set(model, parts);
  return parts;
}

/**
 * Adds the wing, tailplane, engines and propellers to a turboprop's footprint. Returns all other footprints unchanged.
 */
export function addTurbopropEnvelope(footprint: AircraftFootprint): AircraftFootprint {
  const turbopropParts = turbopropPartsOf(footprint.model);
  if (!turbopropParts || footprint.includesAllParts) return footprint;
  const [x, z] = footprint.center;
  const [forwardX, forwardZ] = footprint.u;
  const toScene = ([along, across]: PlanPoint): PlanPoint => [
    x + along * forwardX - across * forwardZ,
    z + along * forwardZ + across * forwardX,
  ];
  const addedParts = turbopropParts.map(({ polygon, minY, maxY }) => footprintPart(polygon, { minY, maxY }, toScene));
  const parts = [...footprint.parts, ...addedParts];
  return { ...footprint, parts, bounds: boundsOfParts(parts), includesAllParts: true };
}

/**
 * Creates a function that moves the footprint of an aircraft type to a pose, and returns it. Each call for the same
 * type changes and returns the same object, to save memory. Turboprops have all their parts, as from
 * `addTurbopropEnvelope`.
 */
export function createFootprintPlacer() {
  const placersByModel = new Map<string, ReturnType<typeof createMovingFootprint>>();
  return (model: string, x: number, z: number, forwardX: number, forwardZ: number): AircraftFootprint => {
    let moveFootprintTo = placersByModel.get(model);
    if (!moveFootprintTo) {
      const { parts, wheels } = footprintTemplate(model);
      moveFootprintTo = createMovingFootprint(model, { wheels, parts: [...parts, ...(turbopropPartsOf(model) ?? [])] });
      placersByModel.set(model, moveFootprintTo);
    }
    const reusedFootprint: AircraftFootprint = moveFootprintTo(x, z, forwardX, forwardZ);
    reusedFootprint.includesAllParts = true;
    return reusedFootprint;
  };
}

/**
 * Creates a function that adds the wing, tailplane, engines and propellers to a turboprop's footprint. Unlike
 * `addTurbopropEnvelope`, it allocates no memory: each call overwrites the last footprint that it has returned for this
 * aircraft type.
 */
export function createFootprintCompleter(): (footprint: AircraftFootprint) => Footprint {
  const completeFootprintAt = createFootprintPlacer();
  return (footprint) => {
    const { model, center, u: direction, includesAllParts } = footprint;
    const isTurboprop = turbopropPartsOf(model) !== null;
    if (includesAllParts || !isTurboprop) return footprint;
    return completeFootprintAt(model, center[0], center[1], direction[0], direction[1]);
  };
}
