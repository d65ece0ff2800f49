import type { Vector3 } from 'three';

const SAME_PLACE_M = 20;

/** What a page shows at one moment. */
export type Look = {
  places: Record<string, Vector3>;
  /** Whom its last answer had, and who was heard by the time that is shown: nobody knows where the others are. */
  known: readonly string[];
};

/** Aircraft that both pages know, but do not show in the same place. */
export const findApart = (steady: readonly Look[], other: readonly Look[]): string[] =>
  steady.flatMap(({ places, known }, look) =>
    known.flatMap((id) => {
      const [here, there] = [places[id], other[look].places[id]];
      if (!other[look].known.includes(id) || (!here && !there)) return [];
      const metres = here && there ? here.distanceTo(there) : Number.NaN;
      return metres < SAME_PLACE_M ? [] : `look ${look}: ${id} ${Math.round(metres)} m`;
    }),
  );
