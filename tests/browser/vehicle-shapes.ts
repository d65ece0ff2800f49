import type { Page } from 'playwright-core';
import type { Mesh, Object3D } from 'three';
import { expectThat } from './check';

const VEHICLE_PACKAGE_URL = '/map-package-files/VEHICLES/';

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
 * Checks that the models of aircraft, cars and apron vehicles use the geometries of the vehicle package. These can be
 * recognised, because they all share one buffer.
 */
export async function checkModelsUseVehiclePackage(page: Page): Promise<void> {
  await page.waitForFunction(inspectVehicles, undefined, { polling: 1000 });
  const { aircraftCount, roadVehicleCount, unpackagedParts } = (await page.evaluate(inspectVehicles))!;
  expectThat(
    aircraftCount > 0 && roadVehicleCount > 0,
    `there are aircraft and road vehicles, not ${aircraftCount} and ${roadVehicleCount}`,
  );
  expectThat(!unpackagedParts.length, `all geometries use the package's buffer, except ${unpackagedParts.slice(0, 5)}`);
  const packageRequests = await page.evaluate(
    (packageUrl) => performance.getEntriesByType('resource').filter(({ name: url }) => url.includes(packageUrl)),
    VEHICLE_PACKAGE_URL,
  );
  expectThat(
    packageRequests.length === 2,
    `the page loads the package with two requests, not ${packageRequests.length}`,
  );
}

/** Runs in the page. Returns null until there is an aircraft. */
function inspectVehicles(): { aircraftCount: number; roadVehicleCount: number; unpackagedParts: string[] } | null {
  const vehiclePackage = globalThis.airportVehicleGeometry;
  if (!vehiclePackage) throw new Error('the page has no vehicle package');
  const vehicles: Object3D[] = [];
  for (const scene of (window as unknown as WatchedWindow).scenes)
    scene.traverse((part) => {
      if (part.userData['gearLayout'] || part.name.startsWith('Parked car ') || part.name.includes(' · fleet '))
        vehicles.push(part);
    });

  const unpackagedParts: string[] = [];
  const parts = vehicles.map((part) => ({ part, vehicle: part }));
  for (const { part, vehicle } of parts) {
    const { geometry } = part as Mesh;
    const arrays = geometry ? [...Object.values(geometry.attributes), geometry.index] : [];
    if (arrays.some((view) => view && (view.array as Float32Array).buffer !== vehiclePackage.blob))
      unpackagedParts.push(`${vehicle.userData['model'] ?? vehicle.name}: ${part.name || part.type}`);
    for (const child of part.children) {
      const { runtimeLighting, runtimeEngineFans, visualLODProxy } = child.userData;
      const hasOwnGeometry =
        runtimeLighting ||
        runtimeEngineFans ||
        visualLODProxy || // the simplified model for large distances
        child === vehicle.userData['positionMarker'] ||
        child.name === 'Airline vertical tail'; // each livery divides the fin's geometry by colour
      if (!hasOwnGeometry) parts.push({ part: child, vehicle });
    }
  }
  const aircraftCount = vehicles.filter((vehicle) => vehicle.userData['gearLayout']).length;
  return aircraftCount ? { aircraftCount, roadVehicleCount: vehicles.length - aircraftCount, unpackagedParts } : null;
}
