import { type Packing, unpackNumbers } from './packed-numbers';

/** Stored shapes of vehicles: an index, and one block of little-endian numbers that all shapes read in place. */
export type VehicleGeometryIndex = {
  contract: 'airport-vehicles-v1';
  engineRevision: string;
  binaryBytes: number;
  /** With it the block comes packed, in so many bytes, and each shape is unpacked into its place when it is first read. */
  packedBytes?: number;
  /** For each model the ids of its meshes' geometries, in their order. */
  models: Record<string, string[]>;
  geometries: Record<string, StoredGeometry>;
  /** Where the costly surfaces of a model stand in its list, by the names that its builder gave them. */
  surfaces?: Record<string, Record<string, number>>;
};

export type StoredGeometry = {
  attributes: Record<string, StoredView>;
  index?: StoredView | null;
  groups?: { start: number; count: number; materialIndex: number }[];
  drawRange?: { start: number; count?: number | null } | null;
};

/** `offset` in bytes, `length` in elements. */
export type StoredView = {
  type: ViewType;
  offset: number;
  length: number;
  itemSize: number;
  normalized: boolean;
  /** Where and how the numbers lie in a packed block. */
  packed?: Omit<Packing, 'itemSize'> & { offset: number };
};

const VIEW_TYPES = { Float32Array, Uint32Array, Uint16Array, Uint8Array, Int16Array, Int8Array };
export type ViewType = keyof typeof VIEW_TYPES;
export type ViewArray = InstanceType<(typeof VIEW_TYPES)[ViewType]>;

export type RegisteredBundle = {
  index: VehicleGeometryIndex;
  blob: ArrayBuffer;
  /** The numbers in their place in the block, without a copy. */
  read(view: StoredView): ViewArray;
};

export const VEHICLE_CONTRACT = 'airport-vehicles-v1';
const MAX_BYTES = 268_435_456;
const MAX_MODELS = 150;
const MAX_GEOMETRIES = 10_000;

/** Throws the sentence to show when the bundle is not whole or belongs to another version of the app. */
export function readBundle(source: unknown, bytes: ArrayBuffer, expectedRevision: string): RegisteredBundle {
  const index = source as VehicleGeometryIndex | null;
  const isExpected =
    index?.contract === VEHICLE_CONTRACT &&
    index.engineRevision === expectedRevision &&
    (index.packedBytes ?? index.binaryBytes) === bytes.byteLength &&
    index.binaryBytes <= MAX_BYTES;
  if (!isExpected) throw new Error('交通工具資源版本不相容，請更新下載資料。');
  const { models, geometries } = index;
  if (!isTable(models, MAX_MODELS) || !isTable(geometries, MAX_GEOMETRIES)) throw new Error('交通工具資源格式不正確。');
  const isPacked = index.packedBytes !== undefined;
  for (const { attributes, index: order } of Object.values(geometries)) {
    if (!attributes?.['position']) throw new Error('交通工具缺少外型資料。');
    const views = [...Object.values(attributes), ...(order ? [order] : [])];
    const isWhole = views.every(
      (view) => isView(view, index.binaryBytes) && (!isPacked || isPackedView(view, bytes.byteLength)),
    );
    if (!isWhole) throw new Error('交通工具幾何資料不完整。');
  }
  return isPacked ? openPacked(index, bytes) : openPlain(index, bytes);
}

const openPlain = (index: VehicleGeometryIndex, blob: ArrayBuffer): RegisteredBundle => ({
  index,
  blob,
  read: ({ type, offset, length }) => new VIEW_TYPES[type](blob, offset, length),
});

/** An airport shows a part of all vehicles. The others take no time, and no memory beyond their packed numbers. */
function openPacked(index: VehicleGeometryIndex, bytes: ArrayBuffer): RegisteredBundle {
  const { blob, read } = openPlain(index, new ArrayBuffer(index.binaryBytes));
  const unpacked = new Set<number>();
  return {
    index,
    blob,
    read(view) {
      const numbers = read(view);
      const { offset, itemSize, length, packed } = view;
      if (packed && !unpacked.has(offset)) {
        const source = new Uint8Array(bytes, packed.offset, length * packed.width);
        unpackNumbers(source, { ...packed, itemSize }, numbers);
        unpacked.add(offset);
      }
      return numbers;
    },
  };
}

const isTable = (value: unknown, max: number): boolean =>
  typeof value === 'object' && value !== null && Object.keys(value).length <= max;

function isView({ type, offset, length, itemSize }: StoredView, bytes: number): boolean {
  if (!Object.hasOwn(VIEW_TYPES, type)) return false;
  const { BYTES_PER_ELEMENT: size } = VIEW_TYPES[type];
  const isPlaced = Number.isSafeInteger(offset) && offset >= 0 && offset % size === 0;
  const isInside = Number.isSafeInteger(length) && length >= 0 && offset + length * size <= bytes;
  return isPlaced && isInside && Number.isInteger(itemSize) && itemSize >= 1 && itemSize <= 4;
}

function isPackedView({ length, packed }: StoredView, bytes: number): boolean {
  if (!packed) return false;
  const { offset, width, stepsPerUnit } = packed;
  const isPlaced = Number.isSafeInteger(offset) && offset >= 0 && offset + length * width <= bytes;
  return isPlaced && (width === 2 || width === 3) && stepsPerUnit > 0;
}
