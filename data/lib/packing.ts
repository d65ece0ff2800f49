import type { PlanPoint, Polyline } from '../../app/src/core/plan';
import { readRecord } from './records';

// Encodes shapes and grids for packed records. Values of one kind are stored together, each as its difference from the
// previous one, because that compresses best.

/** A line, a single point, or an area's ring, which does not repeat its first point. */
export type Shape = { points: Polyline; holes?: readonly Polyline[] };

/**
 * `fields` has one column for each property besides the geometry, with null where a shape lacks it. `sizes` are the
 * lengths in bytes of the four parts of the body: point counts, start points, x differences and z differences.
 */
type ShapesContent = { count: number; stepsPerUnit: number; fields: Record<string, unknown[]>; sizes: number[] };

/** Coordinates are rounded to 1 / `stepsPerUnit`: 100 keeps metres to the centimetre. */
export function packShapes(shapes: readonly Shape[], stepsPerUnit: number): [ShapesContent, Buffer] {
  const fields: ShapesContent['fields'] = {};
  const [counts, startDeltas, xDeltas, zDeltas]: number[][] = [[], [], [], []];
  let [lastX, lastZ] = [0, 0];
  for (const [row, { points, holes = [], ...rest }] of shapes.entries()) {
    for (const [name, value] of Object.entries(rest)) {
      if (value === undefined) continue;
      fields[name] ??= new Array(shapes.length).fill(null);
      fields[name][row] = value;
    }
    counts.push(holes.length);
    for (const ring of [points, ...holes]) {
      counts.push(ring.length);
      for (const [index, point] of ring.entries()) {
        const x = Math.round(point[0] * stepsPerUnit);
        const z = Math.round(point[1] * stepsPerUnit);
        const isStart = index === 0;
        (isStart ? startDeltas : xDeltas).push(x - lastX);
        (isStart ? startDeltas : zDeltas).push(z - lastZ);
        lastX = x;
        lastZ = z;
      }
    }
  }
  const streams = [counts, startDeltas, xDeltas, zDeltas].map(encodeVarints);
  const sizes = streams.map((stream) => stream.length);
  return [{ count: shapes.length, stepsPerUnit, fields, sizes }, Buffer.concat(streams)];
}

export function unpackShapes<Row extends Shape>(content: ShapesContent, body: Buffer): Row[] {
  let offset = 0;
  const [nextCount, nextStartDelta, nextDeltaX, nextDeltaZ] = content.sizes.map((size) =>
    createVarintReader(body.subarray(offset, (offset += size))),
  );
  let [x, z] = [0, 0];
  function readRing(): Polyline {
    const ring: PlanPoint[] = [];
    for (let index = 0, length = nextCount(); index < length; index++) {
      const isStart = index === 0;
      x += isStart ? nextStartDelta() : nextDeltaX();
      z += isStart ? nextStartDelta() : nextDeltaZ();
      ring.push([x / content.stepsPerUnit, z / content.stepsPerUnit]);
    }
    return ring;
  }
  const fields = Object.entries(content.fields);
  return Array.from({ length: content.count }, (_, row) => {
    const holes = nextCount();
    const shape: Record<string, unknown> = { points: readRing() };
    if (holes) shape.holes = Array.from({ length: holes }, readRing);
    for (const [name, column] of fields) if (column[row] !== null) shape[name] = column[row];
    return shape as Row;
  });
}

export function readShapes<Row extends Shape>(name: string): Row[] {
  const { content, body } = readRecord<ShapesContent>(name);
  return unpackShapes(content, body);
}

/** Returns an area as a polygon: its outline, followed by its holes. */
export function ringsOf({ points, holes = [] }: Shape): Polyline[] {
  return [points, ...holes];
}

/** Stores each cell as its difference from a prediction made from its three neighbours above and to the left. */
export function packGrid(cells: Int16Array, columns: number): Buffer {
  return encodeVarints(Array.from(cells, (value, index) => value - predictCell(cells, index, columns)));
}

export function unpackGrid(body: Buffer, rows: number, columns: number): Int16Array {
  const nextDelta = createVarintReader(body);
  const cells = new Int16Array(rows * columns);
  for (let index = 0; index < cells.length; index++) cells[index] = nextDelta() + predictCell(cells, index, columns);
  return cells;
}

function predictCell(cells: Int16Array, index: number, columns: number): number {
  if (index < columns) return index ? cells[index - 1] : 0;
  if (index % columns === 0) return cells[index - columns];
  return cells[index - 1] + cells[index - columns] - cells[index - columns - 1];
}

/** Encodes integers of either sign in 7 bits a byte (zigzag and varint), so that small ones take a single byte. */
function encodeVarints(values: readonly number[]): Buffer {
  const bytes: number[] = [];
  for (const value of values) {
    let remaining = ((value << 1) ^ (value >> 31)) >>> 0;
    for (; remaining > 127; remaining >>>= 7) bytes.push((remaining & 127) | 128);
    bytes.push(remaining);
  }
  return Buffer.from(bytes);
}

function createVarintReader(bytes: Buffer): () => number {
  let position = 0;
  return () => {
    let value = 0;
    for (let shift = 0; ; shift += 7) {
      const byte = bytes[position++];
      value |= (byte & 127) << shift;
      if (!(byte & 128)) return (value >>> 1) ^ -(value & 1);
    }
  };
}
