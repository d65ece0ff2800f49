import { type Packing, unpackNumbers } from './packed-numbers';

/**
 * Describes stored vehicle geometries. All their numbers are in one little-endian buffer, from which they are read
 * without copying.
 */
export type VehicleGeometryIndex = {
  contract: 'airport-vehicles-v1';
  engineRevision: string;
  /** Size in bytes of the buffer with the vertex data of all geometries. */
  binaryBytes: number;
  /** Size of the file if its numbers are packed, see `Packing`. They are then unpacked into the buffer. */
  packedBytes?: number;
  /** For each model key, the geometry ids of the model's meshes, in the order of the meshes. */
  models: Record<string, string[]>;
  geometries: Record<string, StoredGeometry>;
  /** For each model key: the name of each surface that is slow to build, and its index in `models[key]`. */
  surfaces?: Record<string, Record<string, number>>;
};

export type StoredGeometry = {
  attributes: Record<string, StoredView>;
  index?: StoredView | null;
  groups?: { start: number; count: number; materialIndex: number }[];
  drawRange?: { start: number; count?: number | null } | null;
};

/** A part of the buffer: `offset` in bytes, `length` in numbers. */
export type StoredView = {
  type: ViewType;
  offset: number;
  length: number;
  itemSize: number;
  normalized: boolean;
  /** For packed numbers: their position in the file in bytes, and their format. */
  packed?: Omit<Packing, 'itemSize'> & { offset: number };
};

const VIEW_TYPES = { Float32Array, Uint32Array, Uint16Array, Uint8Array, Int16Array, Int8Array };
export type ViewType = keyof typeof VIEW_TYPES;
export type ViewArray = InstanceType<(typeof VIEW_TYPES)[ViewType]>;

export type RegisteredBundle = {
  index: VehicleGeometryIndex;
  blob: ArrayBuffer;
  /** Returns a view on the numbers in the buffer, without a copy. */
  read(view: StoredView): ViewArray;
};

export const VEHICLE_CONTRACT = 'airport-vehicles-v1';
const MAX_BYTES = 268_435_456;
const MAX_MODELS = 150;
const MAX_GEOMETRIES = 10_000;

/** Checks a bundle. Throws a message for the user if it is incomplete or for another version of the app. */
export function readBundle(source: unknown, file: ArrayBuffer, expectedRevision: string): RegisteredBundle {
  const index = source as VehicleGeometryIndex | null;
  const isCompatible =
    index?.contract === VEHICLE_CONTRACT &&
    index.engineRevision === expectedRevision &&
    (index.packedBytes ?? index.binaryBytes) === file.byteLength &&
    index.binaryBytes <= MAX_BYTES;
  if (!isCompatible) throw new Error('交通工具資源版本不相容，請更新下載資料。');
  if (!isObjectWithMaxKeys(index.models, MAX_MODELS) || !isObjectWithMaxKeys(index.geometries, MAX_GEOMETRIES))
    throw new Error('交通工具資源格式不正確。');
  assertGeometriesComplete(index, file.byteLength);
  return index.packedBytes === undefined ? createPlainBundle(index, file) : createPackedBundle(index, file);
}

function assertGeometriesComplete(index: VehicleGeometryIndex, fileSize: number) {
  const { geometries, binaryBytes: bufferSize, packedBytes } = index;
  const isPacked = packedBytes !== undefined;
  const isValid = (view: StoredView) =>
    isValidView(view, bufferSize) && (!isPacked || isValidPackedView(view, fileSize));
  for (const { attributes, index: vertexOrder } of Object.values(geometries)) {
    if (!attributes?.['position']) throw new Error('交通工具缺少外型資料。');
    const views = Object.values(attributes);
    if (vertexOrder) views.push(vertexOrder);
    if (!views.every(isValid)) throw new Error('交通工具幾何資料不完整。');
  }
}

const createPlainBundle = (index: VehicleGeometryIndex, blob: ArrayBuffer): RegisteredBundle => ({
  index,
  blob,
  read: ({ type, offset, length }) => new VIEW_TYPES[type](blob, offset, length),
});

/** Unpacks each geometry when it is first read, because an airport shows only some of the vehicles. */
function createPackedBundle(index: VehicleGeometryIndex, packedFile: ArrayBuffer): RegisteredBundle {
  const unpackedBuffer = new ArrayBuffer(index.binaryBytes);
  const unpackedBundle = createPlainBundle(index, unpackedBuffer);
  const unpackedOffsets = new Set<number>();
  return {
    ...unpackedBundle,
    read(view) {
      const numbers = unpackedBundle.read(view); // all zero until they are unpacked
      const { offset, itemSize, length, packed } = view;
      if (packed && !unpackedOffsets.has(offset)) {
        const source = new Uint8Array(packedFile, packed.offset, length * packed.width);
        unpackNumbers(source, { ...packed, itemSize }, numbers);
        unpackedOffsets.add(offset);
      }
      return numbers;
    },
  };
}

const isObjectWithMaxKeys = (value: unknown, maxKeys: number): boolean =>
  typeof value === 'object' && value !== null && Object.keys(value).length <= maxKeys;

function isValidView({ type, offset, length, itemSize }: StoredView, bufferSize: number): boolean {
  if (!Object.hasOwn(VIEW_TYPES, type)) return false;
  const { BYTES_PER_ELEMENT: bytesPerNumber } = VIEW_TYPES[type];
  const isAligned = Number.isSafeInteger(offset) && offset >= 0 && offset % bytesPerNumber === 0;
  const isWithinBuffer = Number.isSafeInteger(length) && length >= 0 && offset + length * bytesPerNumber <= bufferSize;
  return isAligned && isWithinBuffer && Number.isInteger(itemSize) && itemSize >= 1 && itemSize <= 4;
}

function isValidPackedView({ length, packed }: StoredView, fileSize: number): boolean {
  if (!packed) return false;
  const { offset, width: bytesPerNumber, stepsPerUnit } = packed;
  const isWithinFile = Number.isSafeInteger(offset) && offset >= 0 && offset + length * bytesPerNumber <= fileSize;
  return isWithinFile && (bytesPerNumber === 2 || bytesPerNumber === 3) && stepsPerUnit > 0;
}
