import { type CheckTools, expectThat } from './check';

export const name = 'Reported aircraft move over Taoyuan from frame to frame, each as a model with its flight above it';

type Place = { id: string; family: string; x: number; z: number };
type Part = {
  visible: boolean;
  position: { x: number; z: number };
  userData: { flightId?: string; family?: string };
  traverseVisible(look: (part: Part) => void): void;
};
type WatchedWindow = { scenes: Part[]; __THREE_DEVTOOLS__: EventTarget; findAircraft(): Place[]; first: Place[] };

export async function run({ open, picture }: CheckTools): Promise<void> {
  const page = await open('RCTP', {
    clock: { hour: 10 },
    before: () => {
      const watched = window as unknown as WatchedWindow;
      watched.scenes = [];
      watched.__THREE_DEVTOOLS__ = new EventTarget(); // the 3D library announces its scenes here
      watched.__THREE_DEVTOOLS__.addEventListener('observe', (event) => {
        const { detail } = event as CustomEvent<Part & { isScene?: boolean }>;
        if (detail.isScene) watched.scenes.push(detail);
      });
      watched.findAircraft = () => {
        const places: Place[] = [];
        for (const scene of watched.scenes) {
          scene.traverseVisible(({ userData: { flightId: id, family }, position: { x, z } }) => {
            if (id && family) places.push({ id, family, x, z });
          });
        }
        return places;
      };
    },
  });
  await page.waitForFunction(() => {
    const watched = window as unknown as WatchedWindow;
    watched.first = watched.findAircraft();
    return watched.first.length > 3;
  });
  await page.waitForFunction(() => {
    const { first, findAircraft } = window as unknown as WatchedWindow;
    return findAircraft().some(({ id, x, z }) =>
      first.some((from) => from.id === id && Math.hypot(x - from.x, z - from.z) > 20),
    );
  });
  const aircraft = await page.evaluate(() => (window as unknown as WatchedWindow).findAircraft());
  await picture(page, 'aircraft');
  expectThat(new Set(aircraft.map(({ family }) => family)).size > 1, 'they are drawn as their own types');
  const labels = await page.locator('.map-label.flight').allInnerTexts();
  expectThat(labels.length >= aircraft.length, `each has a label, not only ${labels}`);
}
