/*
 * Builds two complete aircraft for each airline, one turned round, and hides everything but the
 * tail fin. Columns are 13 m apart, with four airlines in a row. The result is returned only after
 * a pause, because the images of the liveries load in the background.
 */
import { Group } from 'three';
import { buildAircraftModel } from '../../app/src/aircraft/aircraft-model';
import { applyTailLivery } from '../../app/src/aircraft/livery/tail-livery';
import { airlineBrands } from '../../app/src/flights/brand-table';
import type { StageScene } from '../model-picture/page';

// The tail fins of some airlines from both sides. Settings of `npm run model`:
// - `--set type=B77W`: type of aircraft, by default A321
// - `--set airlines=BR,CI`: IATA codes
const AIRLINES = 'BR,CI,JX,CX,IT,NH,SQ,VN';
const IMAGE_LOAD_MS = 1500;

export default async function finStage({ query }: { query: URLSearchParams }): Promise<StageScene> {
  const type = query.get('type') ?? 'A321';
  // Changes the shared table of brands, so it must come before the first livery is applied.
  for (const brand of airlineBrands) brand.livery_mode = 'image';
  const object = new Group();
  const airlines = (query.get('airlines') ?? AIRLINES).split(',');
  airlines.forEach((operator_iata, i) => {
    for (const side of [-1, 1]) {
      const model = buildAircraftModel(type);
      applyTailLivery(model, { operator_iata });
      const { length, height } = model.userData.profile;
      const showsLeftSide = side < 0;
      model.rotation.y = showsLeftSide ? Math.PI : 0;
      // The fin is near the tail, half a length from the origin. Moving each model by half its
      // length towards its nose brings both fins close to the same column, one below the other.
      model.position.set((i % 4) * 13 + (side * length) / 2, -Math.floor(i / 4) * height * 2 + (side * height) / 2, 0);
      for (const part of model.children) part.visible = part.name === 'Airline vertical tail';
      object.add(model);
    }
  });
  await new Promise((done) => setTimeout(done, IMAGE_LOAD_MS));
  return { object, views: [{ name: 'fins', position: [20, -6, 70], target: [20, -6, 0] }] };
}
