import { BoxGeometry, BufferAttribute, BufferGeometry, Color, Float32BufferAttribute, MathUtils } from 'three';
import { evenlySpaced } from '../../../core/plan';
import { mergeAndDispose } from '../../../scene/blocks/geometry/join-geometries';
import { type CarSection, roofProfileHeight } from '../../kit/trains/car-shell';

type CarLayer = 'body' | 'lights' | 'windows';
type Side = -1 | 1;
type Triple = readonly [x: number, y: number, z: number];
export type CarPainter = ReturnType<typeof createCarPainter>;

export const BOTH_SIDES: readonly Side[] = [-1, 1];
const CORNER_STEPS = 3;
const DISC_STEPS = 14;
const ROOF_STEPS = 12;
const ROWS_OF_CURVED_BAND = 4;

/** Places coloured parts on a car's curved body. x runs from the car's front end, y up from the rail, z across. */
export function createCarPainter(sections: readonly CarSection[]) {
  const parts: Record<CarLayer, BufferGeometry[]> = { body: [], lights: [], windows: [] };

  function sectionAt(x: number): { halfWidth: number; shoulder: number; roof: number } {
    const after = sections.findIndex((section) => section.x >= x);
    const next = after < 0 ? sections.length - 1 : Math.max(1, after);
    const from = sections[next - 1];
    const to = sections[next];
    const share = MathUtils.clamp((x - from.x) / (to.x - from.x), 0, 1);
    const blend = (name: keyof CarSection) => MathUtils.lerp(from[name], to[name], share);
    return { halfWidth: blend('width'), shoulder: blend('shoulder'), roof: blend('roof') };
  }

  function add(shape: BufferGeometry, colour: number, layer: CarLayer = 'body'): void {
    const part = shape.index ? shape.toNonIndexed() : shape;
    part.deleteAttribute('uv');
    const { count } = part.attributes['position'];
    const colours = new Float32Array(count * 3);
    const tint = new Color(colour);
    for (let vertex = 0; vertex < count; vertex++) tint.toArray(colours, vertex * 3);
    parts[layer].push(part.setAttribute('color', new BufferAttribute(colours, 3)));
  }

  /** Adds a surface of `rows` × `columns` cells. `pointAt` maps its coordinates, from 0 to 1, to the car. */
  function addSurface(
    rows: number,
    columns: number,
    pointAt: (u: number, v: number) => Triple,
    colour: number,
    layer?: CarLayer,
  ) {
    const positions: number[] = [];
    const index: number[] = [];
    for (let row = 0; row <= rows; row++) {
      for (let column = 0; column <= columns; column++) {
        positions.push(...pointAt(row / rows, column / columns));
        const here = row * (columns + 1) + column;
        const next = here + columns + 1;
        if (row < rows && column < columns) index.push(here, next, next + 1, here, next + 1, here + 1);
      }
    }
    const shape = new BufferGeometry()
      .setAttribute('position', new Float32BufferAttribute(positions, 3))
      .setIndex(index);
    shape.computeVertexNormals();
    add(shape, colour, layer);
  }

  function pointOnRoof(x: number, z: number, offsetM: number): Triple {
    const { halfWidth, shoulder, roof } = sectionAt(x);
    return [x, roofProfileHeight(z, halfWidth, shoulder, roof) + offsetM, z];
  }

  /** Returns a point on the car's side. Above the shoulder, the side curves inwards with the roof. */
  function pointOnSide(x: number, y: number, side: Side, offsetM: number): Triple {
    const { halfWidth, shoulder, roof } = sectionAt(x);
    const rise = MathUtils.clamp((y - shoulder) / (roof - shoulder), 0, 1);
    return [x, Math.min(y, roof), side * (halfWidth * Math.sqrt(1 - rise * rise) + offsetM)];
  }

  return {
    add,
    sectionAt,
    box(size: Triple, middle: Triple, colour: number): void {
      add(new BoxGeometry(...size).translate(...middle), colour);
    },

    /**
     * Paints an area on top of the nose, from `from` to `to` along the car. `widthShareAt` returns its width as a share
     * of the body's, for positions from 0 (at `from`) to 1 (at `to`).
     */
    noseBand(from: number, to: number, widthShareAt: (along: number) => number, offsetM: number, colour: number): void {
      const pointAt = (along: number, across: number) => {
        const x = MathUtils.lerp(from, to, along);
        const widthShare = Math.min(1, widthShareAt(along));
        return pointOnRoof(x, -Math.cos(Math.PI * across) * widthShare * sectionAt(x).halfWidth, offsetM);
      };
      addSurface(ROOF_STEPS, ROOF_STEPS, pointAt, colour);
    },
    nosePanel(x: number, z: number, length: number, width: number, offsetM: number, colour: number): void {
      addSurface(3, 3, (u, v) => pointOnRoof(x + (u - 0.5) * length, z + (v - 0.5) * width, offsetM), colour);
    },
    noseDisc(
      x: number,
      z: number,
      radii: readonly [number, number],
      offsetM: number,
      colour: number,
      layer?: CarLayer,
    ) {
      const pointAt = (turn: number, radiusShare: number) => {
        const angle = 2 * Math.PI * turn;
        const dx = radiusShare * radii[0] * Math.cos(angle);
        const dz = radiusShare * radii[1] * Math.sin(angle);
        return pointOnRoof(x + dx, z + dz, offsetM);
      };
      addSurface(DISC_STEPS, 1, pointAt, colour, layer);
    },

    /** Paints a band on both sides. `edgesAt` returns the heights of its lower and upper edge at each x. */
    sideBand(
      from: number,
      to: number,
      edgesAt: (x: number) => readonly [bottom: number, top: number],
      offsetM: number,
      colour: number,
      steps = 1,
    ) {
      const rows = steps > 1 ? ROWS_OF_CURVED_BAND : 1;
      for (const side of BOTH_SIDES) {
        const pointAt = (along: number, upwards: number) => {
          const x = MathUtils.lerp(from, to, along);
          const [bottom, top] = edgesAt(x);
          return pointOnSide(x, MathUtils.lerp(bottom, top, upwards), side, offsetM);
        };
        addSurface(steps, rows, pointAt, colour);
      }
    },

    /** Adds a flat panel on one side, with rounded corners if `radius` is set. */
    sidePanel(
      { x, y, width, height, radius = 0 }: { x: number; y: number; width: number; height: number; radius?: number },
      side: Side,
      offsetM: number,
      colour: number,
      layer?: CarLayer,
    ): void {
      const z = side * (sectionAt(x).halfWidth + offsetM);
      const cornerAngles = radius > 0 ? evenlySpaced(0, Math.PI / 2, CORNER_STEPS) : [0];
      /**
       * The vertical lines that form one end of the panel, from the outer edge inwards. `fromMiddle` is a line's
       * distance from the panel's middle, `halfHeight` half the line's height. Rounded corners shorten the outer lines.
       */
      const linesAtEnd = cornerAngles.map((angle) => ({
        fromMiddle: width / 2 - radius + radius * Math.cos(angle),
        halfHeight: height / 2 - radius + radius * Math.sin(angle),
      }));
      const lines = [
        ...linesAtEnd.map(({ fromMiddle, halfHeight }) => ({ lineX: x - fromMiddle, halfHeight })),
        ...linesAtEnd.toReversed().map(({ fromMiddle, halfHeight }) => ({ lineX: x + fromMiddle, halfHeight })),
      ];
      const strips = lines.length - 1;
      const pointAt = (u: number, v: number): Triple => {
        const { lineX, halfHeight } = lines[Math.round(u * strips)];
        return [lineX, y + (2 * v - 1) * halfHeight, z];
      };
      addSurface(strips, 1, pointAt, colour, layer);
    },

    /** Merges the parts of each layer, and moves the middle of the car to the origin. */
    finish(length: number) {
      const merged = (layer: CarLayer) => mergeAndDispose(parts[layer]).translate(-length / 2, 0, 0);
      return {
        body: merged('body'),
        windows: merged('windows'),
        lights: parts.lights.length ? merged('lights') : undefined,
      };
    },
  };
}
