import type { Page } from 'playwright-core';
import type { Mesh, Object3D } from 'three';
import { expectThat } from './check';

const SHAPE_PACKAGE_URL = '/map-package-files/VEHICLES/';

type WatchedWindow = Window & { scenes: Object3D[] };

/** Runs in the page before its own scripts. Keeps the scenes that three.js announces. */
export function collectScenes(): void {
  const scenes: Object3D[] = [];
  const devtoolsTarget = new EventTarget();
  Object.assign(window, { scenes, __THREE_DEVTOOLS__: devtoolsTarget });
  devtoolsTarget.addEventListener('observe', (event) => {
    const { detail } = event as CustomEvent<Object3D>;
    if ('isScene' in detail) scenes.push(detail);
  });
}

/**
 * Checks that aircraft, cars and apron vehicles use the packaged shapes, which take two requests and share one buffer.
 */
export async function checkVehiclesUseShapePackage(page: Page): Promise<void> {
  await page.waitForFunction(inspectVehicles, undefined, { polling: 1000 });
  const { aircraftCount, carPartKindCount, unpackagedShapes } = (await page.evaluate(inspectVehicles))!;
  expectThat(
    aircraftCount > 0 && carPartKindCount > 0,
    `there are ${aircraftCount} aircraft and ${carPartKindCount} kinds of car parts`,
  );
  expectThat(!unpackagedShapes.length, `all shapes use the package's buffer, except ${unpackagedShapes.slice(0, 5)}`);
  const packageRequests = await page.evaluate(
    (packageUrl) => performance.getEntriesByType('resource').filter(({ name: url }) => url.includes(packageUrl)),
    SHAPE_PACKAGE_URL,
  );
  expectThat(packageRequests.length === 2, `the package takes two requests, not ${packageRequests.length}`);
}

/** Runs in the page. Returns null until there is an aircraft. */
function inspectVehicles(): { aircraftCount: number; carPartKindCount: number; unpackagedShapes: string[] } | null {
  const vehiclePackage = globalThis.airportVehicleGeometry;
  if (!vehiclePackage) throw new Error('the page has no vehicle package');
  const vehicles: Object3D[] = [];
  for (const scene of (window as unknown as WatchedWindow).scenes)
    scene.traverse((part) => {
      if (part.userData['gearLayout'] || part.name.startsWith('Parked car ') || part.name.includes(' · fleet '))
        vehicles.push(part);
    });

  const unpackagedShapes: string[] = [];
  const parts = vehicles.map((part) => ({ part, vehicle: part }));
  for (const { part, vehicle } of parts) {
    const { geometry } = part as Mesh;
    const arrays = geometry ? [...Object.values(geometry.attributes), geometry.index] : [];
    if (arrays.some((view) => view && (view.array as Float32Array).buffer !== vehiclePackage.blob))
      unpackagedShapes.push(`${vehicle.userData['model'] ?? vehicle.name}: ${part.name || part.type}`);
    for (const child of part.children) {
      const { runtimeLighting, runtimeEngineFans, visualLODProxy } = child.userData;
      const hasOwnShape =
        runtimeLighting ||
        runtimeEngineFans ||
        visualLODProxy || // the simplified model for large distances
        child === vehicle.userData['positionMarker'] ||
        child.name === 'Airline vertical tail'; // cut along the lines of the livery
      if (!hasOwnShape) parts.push({ part: child, vehicle });
    }
  }
  const aircraftCount = vehicles.filter((vehicle) => vehicle.userData['gearLayout']).length;
  return aircraftCount ? { aircraftCount, carPartKindCount: vehicles.length - aircraftCount, unpackagedShapes } : null;
}
