/** Stored shapes of vehicles: an index, and one block of little-endian numbers that all shapes read in place. */
export type VehicleGeometryIndex = {
  contract: 'airport-vehicles-v1';
  engineRevision: string;
  binaryBytes: number;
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
};

const VIEW_TYPES = { Float32Array, Uint32Array, Uint16Array, Uint8Array, Int16Array, Int8Array };
export type ViewType = keyof typeof VIEW_TYPES;
export type ViewArray = InstanceType<(typeof VIEW_TYPES)[ViewType]>;

export type RegisteredBundle = {
  index: VehicleGeometryIndex;
  blob: ArrayBuffer;
  /** The numbers where they lie, without a copy. */
  read(view: StoredView): ViewArray;
};

export const VEHICLE_CONTRACT = 'airport-vehicles-v1';
const MOST_BYTES = 268_435_456;
const MOST_MODELS = 150;
const MOST_GEOMETRIES = 10_000;

/** Throws the sentence to show when the bundle is not whole or belongs to another version of the app. */
export function readBundle(source: unknown, blob: ArrayBuffer, expectedRevision: string): RegisteredBundle {
  const index = source as VehicleGeometryIndex | null;
  const isExpected =
    index?.contract === VEHICLE_CONTRACT &&
    index.engineRevision === expectedRevision &&
    index.binaryBytes === blob.byteLength &&
    blob.byteLength <= MOST_BYTES;
  if (!isExpected) throw new Error('交通工具資源版本不相容，請更新下載資料。');
  const { models, geometries } = index;
  if (!isTable(models, MOST_MODELS) || !isTable(geometries, MOST_GEOMETRIES))
    throw new Error('交通工具資源格式不正確。');
  for (const { attributes, index: order } of Object.values(geometries)) {
    if (!attributes?.['position']) throw new Error('交通工具缺少外型資料。');
    const views = [...Object.values(attributes), ...(order ? [order] : [])];
    if (!views.every((view) => isView(view, blob.byteLength))) throw new Error('交通工具幾何資料不完整。');
  }
  return { index, blob, read: ({ type, offset, length }) => new VIEW_TYPES[type](blob, offset, length) };
}

const isTable = (value: unknown, most: number): boolean =>
  typeof value === 'object' && value !== null && Object.keys(value).length <= most;

function isView({ type, offset, length, itemSize }: StoredView, bytes: number): boolean {
  if (!Object.hasOwn(VIEW_TYPES, type)) return false;
  const { BYTES_PER_ELEMENT: size } = VIEW_TYPES[type];
  const isPlaced = Number.isSafeInteger(offset) && offset >= 0 && offset % size === 0;
  const isInside = Number.isSafeInteger(length) && length >= 0 && offset + length * size <= bytes;
  return isPlaced && isInside && Number.isInteger(itemSize) && itemSize >= 1 && itemSize <= 4;
}
